// A source as it is saved, undone and seen by remote control.
#include "app/base/shell/errors/HYError.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "app/core/rendering/templates/SavingDependencies.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/base/InputRecords.h"
#include "app/core/sources/base/SourceFilters.h"
#include "platform/data/Values.h"

namespace vela {

// What all kinds store alike.
static const Fields& commonFields() {
    static const Fields common{{.key = "hideFromSourceRepository"},
                               {.key = "isExpanded"},
                               {.key = "filtersExpanded"},
                               {.key = "keepActive", .storedKey = "KeepActive"}};
    return common;
}

static QVariantList listIn(const QVariantMap& properties, const char* key) {
    return listValue(properties.value(QLatin1String(key))).value_or(QVariantList());
}

Result<void> HYSource::checkIdentifier(const QVariant& stored) const {
    if (stringValue(stored) == identifier()) return {};
    constexpr int badArgument = -50;
    return Error::describing(
        QStringLiteral("NSOSStatusErrorDomain"), badArgument,
        stringValue(stored) ? QStringLiteral("Identifiers doesn't match: %1 != %2").arg(identifier(), stored.toString())
                            : QStringLiteral("Invalid identifier: %1").arg(stored.toString()));
}

// Older shows have the number at the end of the identifier.
void HYSource::restoreSourceNumber(const QVariant& stored) {
    const qint64 number = integerValue(stored).value_or(leadingInteger(identifier().section('.', -1)));
    sourceNumber = quint64(std::max<qint64>(number, 0));
}

Result<void> HYSource::setupWithProperties(const QVariantMap& properties) {
    if (auto checked = checkIdentifier(properties.value("identifier")); !checked) return checked;
    commonFields().restore(*this, properties);
    if (const auto stored = stringValue(properties.value("name"))) setName(*stored);
    if (const auto stored = stringValue(properties.value("nameFallback"))) nameFallback = *stored;
    restoreSourceNumber(properties.value("sourceNumber"));
    filterChain_->restore(listIn(properties, "filters"));
    ptzPositions = listIn(properties, "PTZPositions");
    SourceKind::of(*this).fields->restore(*this, properties);
    return {};
}

void HYSource::updateFilterWithSourcesWithProperties(const QVariantMap& properties,
                                                     const std::function<Ref<HYSource>(const QString&)>& find) {
    filterChain_->restoreSources(listIn(properties, "filters"), find);
    if (const auto drawn = composition()) restoreSources(*drawn, properties.value(compositionSourcesKey).toMap(), find);
}

QVariantMap HYSource::dictionaryRepresentation() const {
    const SourceKind& kind = SourceKind::of(*this);
    QVariantMap dictionary{{"class", SourceKind::classNameOf(*this)},
                           {"identifier", identifier()},
                           {"sourceNumber", sourceNumber()},
                           {"nameFallback", nameFallback().isEmpty() ? name() : nameFallback()}};
    commonFields().save(*this, dictionary);
    if (const QString stored = storedName_; !stored.isEmpty()) dictionary.insert("name", stored);
    if (const QVariantList records = filterChain_->records(); !records.isEmpty()) dictionary.insert("filters", records);
    if (!ptzPositions.isEmpty()) dictionary.insert("PTZPositions", ptzPositions());
    kind.fields->save(*this, dictionary);
    return dictionary;
}

void HYSource::determineSavingDependencies(QVariantMap& dependencies) const {
    for (const auto& filter : filters()) {
        addInputsToSavingDependencies(*filter, dependencies);
        if (const auto& filterTemplate = filter->compositionTemplate())
            addSavingDependency(dependencies, QStringLiteral("filterTemplates"), filterTemplate->identifier());
    }
}

bool HYSource::isUsingSource(const HYSource* source) const {
    return std::ranges::any_of(
        filters(), [source](const auto& filter) { return !filter->inputKeysUsingSource(source).isEmpty(); });
}

QMap<QString, QString> HYSource::undoablePropertiesAndActionNames() const {
    auto names = SourceKind::of(*this).fields->undoablePropertiesAndActionNames();
    names.insert(QStringLiteral("name"), QStringLiteral("UndoActionSourceName"));
    return names;
}

void HYSource::addSourceSpecificAPIData(QVariantMap& attributes) const {
    SourceKind::of(*this).fields->addAPIData(*this, attributes);
}

void HYSource::updateWithAPIData(const QVariantMap& attributes) {
    if (const auto given = stringValue(attributes.value("name")); given && !given->isEmpty() && *given != name())
        setName(*given);
    SourceKind::of(*this).fields->updateWithAPIData(*this, attributes);
}

Result<void> HYSource::performAction(const QString& action) {
    return Error::describing(HYErrorDomain, 1, QStringLiteral("Unknown action '%1' for this source type.").arg(action));
}

} // namespace vela
