#pragma once

#include "platform/object/Object.h"
#include "platform/object/Result.h"
#include "platform/threads/Queue.h"

#include <QMap>

namespace vela {

class HYDocument;
struct ApiType;

// One of a collection: an object of the model, or a plain value where there is none.
struct ApiMember {
    QString id;
    Ref<Object> object = {};
    QVariant value = {};
};

// A member at its place. The default one is the root, "/api/v1".
struct ApiObject : ApiMember {
    const ApiType* type = nullptr;
    std::shared_ptr<const ApiObject> parent;

    // By the parts of its path below the root: type, identifier, type, identifier. A miss is 404.
    static Result<ApiObject> find(const QStringList& path);
    ApiObject child(const ApiType& childType, const ApiMember& member) const;

    template <typename T> Ref<T> as() const { return std::static_pointer_cast<T>(object); }
    // Null outside of a show.
    Ref<HYDocument> document() const;
    QString path() const;
    // {"type", "id"}, and the whole resource as it is now.
    QVariantMap identifier() const;
    QVariantMap resource() const;
};

// A type of resource. Paths, methods, queries, errors and change events follow from this record, which adds
// itself from its own file:
//
//     static const bool added = addApiType({.name = "devices", .notFound = "Device not found: ",
//                                           .members = allDevices, .attributes = attributesOfDevice});
//
// All functions are called on the main thread. Those that are left out are methods that it doesn't have. An error is an
// `apiError`, and then nothing may have changed. What `remove` registers for undo is a step, which it names as the
// window would.
struct ApiType {
    using Attributes = QVariantMap;
    struct Created {
        ApiMember member;
        bool isNew = true; // else the answer is 200
    };
    using Action = std::function<Result<void>(const ApiObject& target, const QString& argument)>;
    // While the tokens live, the block is called on any thread whenever something may have changed.
    using Observe = std::function<std::vector<Token>(const ApiObject& observed, const Block& changed)>;

    QString name;     // also that of its collection
    QString parent;   // the type below which it lies; empty for the root
    QString singular; // what its children call their relationship to it
    QString notFound; // stands before an unknown identifier
    bool isListedByParent = false;

    std::function<QList<ApiMember>(const ApiObject& parent)> members;
    // Where a search through the members for the same identifier won't do.
    std::function<std::optional<ApiMember>(const ApiObject& parent, const QString& id)> find;
    std::function<Attributes(const ApiObject&)> attributes;
    // Beside those to its show, its parent and its children: by name, an `identifier` or null.
    std::function<QVariantMap(const ApiObject&)> relationships;

    std::function<Result<Created>(const ApiObject& parent, const Attributes&)> create;
    std::function<Result<void>(const ApiObject&, const Attributes&)> update;
    std::function<Result<void>(const ApiObject&)> remove;
    // By the rest of their path. One like "signals/*" gets the last part as argument.
    QMap<QString, Action> actions;
    // Called before an action. Unless the token is empty, the answer waits until `release` is called, 30 s at most.
    std::function<Token(const ApiObject& target, const QString& action, const Block& release)> holdAnswer;
    // For a press on one of our pages at that time, in the host's seconds: whether somebody has just begun what it asks
    // for, which who pressed had not seen. Then the action is left out.
    std::function<bool(const ApiObject& target, const QString& action, double pressedAt)> hasJustBegun;

    Observe observeMembers; // gets the parent; without it the type has no events
    Observe observe;        // gets a member

    // Null when there is none.
    static const ApiType* named(const QString& name, const ApiType* parent);
    static QList<const ApiType*> below(const ApiType* parent);
};

// Before the program starts.
bool addApiType(ApiType type);

// ---- For the records

template <typename T, typename Identify> QList<ApiMember> apiMembers(const QList<Ref<T>>& objects, Identify identify) {
    QList<ApiMember> members;
    for (const Ref<T>& object : objects) members.append({identify(*object), object});
    return members;
}
template <typename T> QList<ApiMember> apiMembers(const QList<Ref<T>>& objects) {
    return apiMembers(objects, [](const T& object) { return object.identifier(); });
}

std::vector<Token> observeKeyPaths(Object& object, const QStringList& keyPaths, const Block& changed);
// A text that a create can't do without; else 400.
Result<QString> requiredText(const ApiType::Attributes& attributes, const QString& key);
// The dictionary under the key, and in it those attributes that are among the parameters of a catalogue.
QVariantMap withDirectParameters(const ApiType::Attributes& attributes, const QString& key,
                                 const QVariantList& parameters);

} // namespace vela
