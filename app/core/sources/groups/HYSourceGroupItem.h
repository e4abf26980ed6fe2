#pragma once

#include "app/core/sources/HYSourceCategory.h"
#include "platform/object/Property.h"

#include <variant>

namespace vela {

class HYUndoManager;

// A group is provided for the sources of one category, or made and named by the user.
using HYSourceGroupType = std::variant<HYSourceCategory, QString>;

// The head of a group of sources: who it is, what it is called, and whether it is open in the panel.
class HYSourceGroupItem : public Object {
public:
    // Answers null while no undo is registered.
    using UndoManagerGetter = std::function<Ref<HYUndoManager>()>;

    // Without an identifier it gets a new one.
    HYSourceGroupItem(HYSourceGroupType type, UndoManagerGetter undoManager, const QString& identifier = {});
    static Result<Ref<HYSourceGroupItem>> fromDictionary(const QVariantMap& dictionary, UndoManagerGetter undoManager);
    QVariantMap dictionaryRepresentation() const;

    const QString identifier;
    Property<bool> isExpanded{this, "isExpanded", true};
    Property<HYSourceGroupType> type; // changes can be undone
    Computed<QString> name{this, "name", {"type"}, [this] { return nameOf(type()); }};
    Computed<bool> isProvided{
        this, "isProvided", {"type"}, [this] { return std::holds_alternative<HYSourceCategory>(type()); }};
    // Makes a provided group a custom one.
    void setName(const QString& newName) { type = HYSourceGroupType(newName); }

    // Provided groups go by their categories, and before all custom ones.
    bool precedes(const HYSourceGroupType& other) const;

protected:
    void setup() override;

private:
    static QString nameOf(const HYSourceGroupType& type);

    const UndoManagerGetter undoManager_;
    Token typeObserver_;
};

// For a stored group whose value under that key is missing or makes no sense.
Error sourceGroupDecodingError(const QString& key);

} // namespace vela
