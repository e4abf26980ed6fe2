#pragma once

#include "platform/object/Object.h"

#include <QMap>

namespace vela {

class UndoManager;

// One plain setting of a source, an output or the show: a property that holds a switch, a number or a text.
struct Field {
    QString key;         // the property
    QString apiKey;      // its name for remote control; without one it is not offered there
    QString name;        // for people
    QString description; // one sentence
    // What remote control calls the values 0, 1, 2 … of a number. For a text, the texts that are allowed.
    QStringList choices;
    std::optional<double> min, max;
    QString unit;
    QString storedKey; // in the saved dictionary, where that is not `key`
    QString undoName;  // where that is not "Change <name>"
    // For the description, where the property of a new object doesn't tell them.
    QString type;
    QVariant defaultValue;
    bool isStored = true;
    bool isUndoable = true;
    bool isReadOnly = false; // remote control only reads it; it is neither stored nor undone
};

// The fields of a class, and all that follows from them. Values of the wrong kind, outside the range or not among the
// choices are skipped one by one, wherever they come from.
class Fields {
public:
    Fields() = default;
    Fields(std::initializer_list<Field> fields) : fields_(fields) {}
    // Those of a base class, then those of the derived one. Not for initialising a static with one of another file.
    Fields operator+(const Fields& more) const;
    auto begin() const { return fields_.begin(); }
    auto end() const { return fields_.end(); }

    // Adds the stored fields. A null text and an absent value leave their key out.
    void save(const Object& object, QVariantMap& dictionary) const;
    void restore(Object& object, const QVariantMap& dictionary) const;

    // Action names by key.
    QMap<QString, QString> undoablePropertiesAndActionNames() const;
    // While the tokens live, each change of an undoable field is registered with the manager that the function
    // answers then, if any.
    [[nodiscard]] std::vector<Token> registerUndo(Object& object, std::function<Ref<UndoManager>()> undoManager) const;

    // For the catalogue of remote control. Types and defaults are those of `fresh`, an object as it is made; without
    // one only those that the fields name.
    QVariantList parameterDescriptions(const Object* fresh) const;
    void addAPIData(const Object& object, QVariantMap& attributes) const;
    // Answers the keys of the properties that were changed. A value that is there already is not set again.
    QStringList updateWithAPIData(Object& object, const QVariantMap& attributes) const;

private:
    QList<Field> fields_;
};

} // namespace vela
