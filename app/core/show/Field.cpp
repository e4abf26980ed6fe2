#include "app/core/show/Field.h"

#include "platform/data/Values.h"
#include "platform/object/UndoManager.h"

namespace vela {

namespace {

bool isText(const QVariant& value) {
    return value.typeId() == QMetaType::QString;
}

bool isStored(const Field& field) {
    return field.isStored && !field.isReadOnly;
}

const QString& storedKey(const Field& field) {
    return field.storedKey.isEmpty() ? field.key : field.storedKey;
}

// Whether it is of the property's kind is for the property to say.
bool isAllowed(const Field& field, const QVariant& value) {
    if (!value.isValid()) return false;
    if (isText(value)) return field.choices.isEmpty() || field.choices.contains(value.toString());
    const auto number = doubleValue(value);
    if (!number) return true;
    if (!std::isfinite(*number)) return false;
    if (!field.choices.isEmpty()) return *number >= 0 && *number < double(field.choices.size());
    return *number >= field.min.value_or(*number) && *number <= field.max.value_or(*number);
}

QVariant toRemote(const Field& field, const QVariant& value) {
    if (field.choices.isEmpty() || !isNumber(value)) return value;
    return field.choices.value(value.toInt());
}

// Invalid for what is no choice.
QVariant fromRemote(const Field& field, const QVariant& value, const QVariant& current) {
    if (field.choices.isEmpty() || !isNumber(current)) return value;
    const qsizetype index = isText(value) ? field.choices.indexOf(value.toString()) : -1;
    return index < 0 ? QVariant() : QVariant(qlonglong(index));
}

QString typeName(const Field& field, const QVariant& value) {
    if (!field.type.isEmpty()) return field.type;
    if (!field.choices.isEmpty()) return "enum";
    switch (value.typeId()) {
    case QMetaType::Bool:
        return "boolean";
    case QMetaType::Float:
    case QMetaType::Double:
        return "number";
    case QMetaType::QStringList:
    case QMetaType::QVariantList:
        return "array";
    case QMetaType::QVariantMap:
        return "object";
    default:
        return isNumber(value) ? "integer" : "string";
    }
}

} // namespace

Fields Fields::operator+(const Fields& more) const {
    Fields all = *this;
    all.fields_ += more.fields_;
    return all;
}

void Fields::save(const Object& object, QVariantMap& dictionary) const {
    for (const Field& field : fields_) {
        if (!isStored(field)) continue;
        const QVariant value = object.valueForKey(field.key);
        if (value.isValid() && !(isText(value) && value.toString().isNull()))
            dictionary.insert(storedKey(field), value);
        else
            dictionary.remove(storedKey(field));
    }
}

void Fields::restore(Object& object, const QVariantMap& dictionary) const {
    for (const Field& field : fields_) {
        const QVariant value = dictionary.value(storedKey(field));
        if (isStored(field) && isAllowed(field, value)) object.setValueForKey(field.key, value);
    }
}

QMap<QString, QString> Fields::undoablePropertiesAndActionNames() const {
    QMap<QString, QString> names;
    for (const Field& field : fields_) {
        if (!field.isUndoable || field.isReadOnly) continue;
        names.insert(field.key, field.undoName.isEmpty() ? ("Change " + field.name).trimmed() : field.undoName);
    }
    return names;
}

std::vector<Token> Fields::registerUndo(Object& object, std::function<Ref<UndoManager>()> undoManager) const {
    std::vector<Token> tokens;
    const auto names = undoablePropertiesAndActionNames();
    for (auto entry = names.begin(); entry != names.end(); ++entry) {
        auto changed = [&object, undoManager, key = entry.key(), name = entry.value()](const Change& change) {
            const auto manager = undoManager();
            if (!manager || change.oldValue == change.newValue) return;
            manager->registerUndoOfValue(refOf(&object), key, change.oldValue);
            manager->setActionName(name);
        };
        tokens.push_back(object.observe(&object, entry.key(), New | Old, std::move(changed)));
    }
    return tokens;
}

QVariantList Fields::parameterDescriptions(const Object* fresh) const {
    QVariantList descriptions;
    for (const Field& field : fields_) {
        if (field.apiKey.isEmpty()) continue;
        const QVariant value =
            field.defaultValue.isValid() || !fresh ? field.defaultValue : fresh->valueForKey(field.key);
        QVariantMap description{{"key", field.apiKey},
                                {"name", field.name},
                                {"description", field.description},
                                {"type", typeName(field, value)}};
        if (field.isReadOnly)
            description.insert("read-only", true);
        else if (value.isValid())
            description.insert("default-value", toRemote(field, value));
        if (!field.choices.isEmpty()) description.insert("value-list", toVariant(field.choices));
        if (field.min) description.insert("value-min", *field.min);
        if (field.max) description.insert("value-max", *field.max);
        if (!field.unit.isEmpty()) description.insert("value-unit", field.unit);
        descriptions.append(description);
    }
    return descriptions;
}

void Fields::addAPIData(const Object& object, QVariantMap& attributes) const {
    for (const Field& field : fields_)
        if (!field.apiKey.isEmpty()) attributes.insert(field.apiKey, toRemote(field, object.valueForKey(field.key)));
}

QStringList Fields::updateWithAPIData(Object& object, const QVariantMap& attributes) const {
    QStringList changed;
    for (const Field& field : fields_) {
        if (field.apiKey.isEmpty() || field.isReadOnly || !attributes.contains(field.apiKey)) continue;
        const QVariant current = object.valueForKey(field.key);
        const QVariant value = fromRemote(field, attributes.value(field.apiKey), current);
        if (isAllowed(field, value) && value != current && object.setValueForKey(field.key, value))
            changed.append(field.key);
    }
    return changed;
}

} // namespace vela
