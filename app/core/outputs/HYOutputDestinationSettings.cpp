#include "app/core/outputs/HYOutputDestinationSettings.h"

#include "app/core/undo/HYUndoManager.h"
#include "platform/data/Bundle.h"

namespace vela {

namespace {

const Fields& commonFields() {
    const auto undoName = [](const char* key, const char* text) {
        return Bundle::main().localizedString(QStringLiteral("UndoActionOutputDestinationSettings") + key, text);
    };
    static const Fields fields{
        {.key = "startOnShowStart", .undoName = undoName("StartOnShowStart", "Change Start with Show")},
        {.key = "stopOnShowEnd", .undoName = undoName("StopOnShowEnd", "Change Stop with Show")}};
    return fields;
}

bool isDerived(const QString& key) {
    return key == "ready" || key == "summary";
}

} // namespace

void HYOutputDestinationSettings::setup() {
    undoTokens_ = allFields().registerUndo(*this, [context = context_] { return context->undoManager(); });
}

void HYOutputDestinationSettings::cleanup() {
    undoTokens_.clear();
    if (const auto undoManager = context_->undoManager()) undoManager->removeAllActions(this);
}

const Fields& HYOutputDestinationSettings::fields() const {
    static const Fields none;
    return none;
}

Fields HYOutputDestinationSettings::allFields() const {
    return commonFields() + fields();
}

Trouble HYOutputDestinationSettings::missing() const {
    if (ready()) return {};
    return {.text = notSetUp, .weight = Trouble::Weight::Note};
}

QVariantMap HYOutputDestinationSettings::dictionaryRepresentation() const {
    QVariantMap dictionary;
    allFields().save(*this, dictionary);
    return dictionary;
}

void HYOutputDestinationSettings::restoreWithDictionary(const QVariantMap& dictionary) {
    allFields().restore(*this, dictionary);
}

QVariantMap HYOutputDestinationSettings::apiRepresentation() const {
    QVariantMap attributes;
    fields().addAPIData(*this, attributes);
    return attributes;
}

void HYOutputDestinationSettings::updateWithApiRepresentation(const QVariantMap& attributes) {
    fields().updateWithAPIData(*this, attributes);
}

void HYOutputDestinationSettings::addOutputDestinationSettingsParameterDescriptions(QVariantList& descriptions) const {
    descriptions += fields().parameterDescriptions(this);
}

bool HYOutputDestinationSettings::hasKey(const QString& key) const {
    return isDerived(key) || Object::hasKey(key);
}

QVariant HYOutputDestinationSettings::valueForUndefinedKey(const QString& key) const {
    if (key == "ready") return ready();
    if (key == "summary") return summary();
    return Object::valueForUndefinedKey(key);
}

QStringList HYOutputDestinationSettings::keyPathsAffecting(const QString& key) const {
    QStringList paths = Object::keyPathsAffecting(key);
    if (isDerived(key))
        for (const Field& field : fields()) paths.append(field.key);
    return paths;
}

} // namespace vela
