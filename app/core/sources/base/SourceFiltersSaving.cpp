// The filters of a source as a show stores them.
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/rendering/templates/CompositionReach.h"
#include "app/core/rendering/templates/HYFilterTemplateRepository.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/base/InputRecords.h"
#include "app/core/sources/base/SourceFilters.h"
#include "platform/data/Values.h"
#include "platform/threads/Log.h"

namespace vela {

namespace {

const QString uuidKey = QStringLiteral("filterUUID"), compositionKey = QStringLiteral("filterIdentifier"),
              versionKey = QStringLiteral("filterVersion"), valuesKey = QStringLiteral("inputValues"),
              sourcesKey = QStringLiteral("filterSources"), filesKey = QStringLiteral("inputValuesOfFileReferences"),
              hotKeysKey = QStringLiteral("triggersForInputKeys");

void logUnusable(const QVariantMap& record, const QString& key) {
    logMessage(QStringLiteral("key %1 is %2").arg(key, record.value(key, QStringLiteral("(null)")).toString()));
}

Ref<HYCompositionTemplate> templateOf(const QVariantMap& record, const Ref<Show>& show) {
    const auto identifier = stringValue(record.value(compositionKey));
    const auto version = doubleValue(record.value(versionKey));
    if (!identifier || !version) {
        logUnusable(record, identifier ? versionKey : compositionKey);
        return nullptr;
    }
    auto found =
        HYFilterTemplateRepository::sharedFilterTemplateRepository().templateForShow(show, *identifier, *version);
    if (!found)
        logMessage(QStringLiteral("ERROR: could not get filter template %1 version %2")
                       .arg(*identifier, QString::number(*version)));
    return found;
}

QVariantMap dictionaryIn(const QVariantMap& record, const QString& key) {
    return mapValue(record.value(key)).value_or(QVariantMap());
}

} // namespace

Ref<HYFilter> SourceFilters::makeFilter(const QVariantMap& record) {
    const auto filterTemplate = templateOf(record, source_.show());
    const auto filter = filterTemplate ? makeFilter(filterTemplate) : nullptr;
    if (!filter) return nullptr;
    if (const auto uuid = stringValue(record.value(uuidKey)))
        filter->identifier = *uuid;
    else
        logUnusable(record, uuidKey);
    if (const auto values = mapValue(record.value(valuesKey))) {
        for (const Reach& picture : picturesNamedIn(filterTemplate, *values)) picture.wasRead(source_.show());
        filter->setInputValuesWithPropertyList(*values);
    }
    restoreFiles(*filter, dictionaryIn(record, filesKey), source_.show());

    HotKeys hotKeys;
    const QVariantMap stored = dictionaryIn(record, hotKeysKey);
    for (auto entry = stored.begin(); entry != stored.end(); ++entry)
        if (const auto hotKey = NMHotkey::hotkeyWithDictionary(entry->toMap())) hotKeys.insert(entry.key(), *hotKey);
    setHotKeys(hotKeys, *filter);
    return filter;
}

void SourceFilters::restore(const QVariantList& records) {
    Filters filters;
    QList<std::pair<int, QVariantMap>> unmade;
    for (const QVariant& entry : records) {
        const auto record = mapValue(entry);
        if (!record) continue;
        if (auto filter = makeFilter(*record))
            filters.append(std::move(filter));
        else
            unmade.append({int(filters.size() + unmade.size()), *record});
    }
    {
        std::lock_guard lock(mutex_);
        unmadeRecords_ = unmade;
    }
    if (filters.isEmpty() && chain().isEmpty()) return;
    use(filters);
    source_.filters = filters;
    post(filters.isEmpty() ? HYSourceRemovedFilterNotification : HYSourceAddedFilterNotification);
}

void SourceFilters::restoreSources(const QVariantList& records,
                                   const std::function<Ref<RenderedSource>(const QString&)>& find) {
    for (const auto& filter : chain()) {
        const auto record = std::ranges::find_if(
            records, [&](const QVariant& one) { return one.toMap().value(uuidKey) == filter->identifier(); });
        if (record != records.end()) vela::restoreSources(*filter, dictionaryIn(record->toMap(), sourcesKey), find);
    }
}

QVariantMap SourceFilters::record(const HYFilter& filter) const {
    QVariantMap hotKeys;
    const HotKeys keys = hotKeysForFilter(filter);
    for (auto key = keys.begin(); key != keys.end(); ++key) hotKeys.insert(key.key(), key->dictionaryRepresentation());

    QVariantMap record{{uuidKey, filter.identifier()},
                       {compositionKey, filter.compositionTemplate()->compositionIdentifier()},
                       {versionKey, filter.compositionTemplate()->version()},
                       {sourcesKey, storedSources(filter)},
                       {hotKeysKey, hotKeys}};
    const QVariantMap values = filter.propertyListFromInputValues();
    for (const Reach& picture : picturesNamedIn(filter.compositionTemplate(), values)) picture.wasStored();
    if (!values.isEmpty()) record.insert(valuesKey, values);
    if (const QVariantMap files = storedFiles(filter); !files.isEmpty()) record.insert(filesKey, files);
    return record;
}

QVariantList SourceFilters::records() const {
    QVariantList records;
    for (const auto& filter : chain()) {
        if (filter->compositionTemplate())
            records.append(record(*filter));
        else
            logMessage(QStringLiteral("%1:%2 Can't find HYFilterTemplate for filter %3")
                           .arg(QLatin1String(__func__), QString::number(__LINE__), filter->compositionIdentifier()));
    }
    std::lock_guard lock(mutex_);
    for (const auto& [place, record] : unmadeRecords_)
        records.insert(std::min(qsizetype(place), records.size()), record);
    return records;
}

} // namespace vela
