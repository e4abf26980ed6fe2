#include "app/remote/api/ApiType.h"

#include "app/core/document/HYDocument.h"
#include "app/remote/api/ApiRequest.h"
#include "platform/data/Values.h"

#include <list>

namespace vela {

static std::list<ApiType>& types() {
    static auto* all = new std::list<ApiType>;
    return *all;
}

bool addApiType(ApiType type) {
    types().push_back(std::move(type));
    return true;
}

QList<const ApiType*> ApiType::below(const ApiType* parent) {
    QList<const ApiType*> found;
    for (const ApiType& type : types())
        if (type.parent == (parent ? parent->name : QString())) found.append(&type);
    return found;
}

const ApiType* ApiType::named(const QString& name, const ApiType* parent) {
    for (const ApiType* type : below(parent))
        if (type->name == name) return type;
    return nullptr;
}

static std::optional<ApiMember> findMember(const ApiType& type, const ApiObject& parent, const QString& id) {
    if (type.find) return type.find(parent, id);
    for (const ApiMember& member : type.members(parent))
        if (member.id == id) return member;
    return {};
}

Result<ApiObject> ApiObject::find(const QStringList& path) {
    ApiObject found;
    for (qsizetype i = 0; i + 1 < path.size(); i += 2) {
        const ApiType* type = ApiType::named(path[i], found.type);
        if (!type) return unknownPathError();
        const auto member = findMember(*type, found, path[i + 1]);
        if (!member) return apiError(404, type->notFound + path[i + 1]);
        found = found.child(*type, *member);
    }
    return found;
}

ApiObject ApiObject::child(const ApiType& childType, const ApiMember& member) const {
    return {member, &childType, std::make_shared<ApiObject>(*this)};
}

Ref<HYDocument> ApiObject::document() const {
    if (!type) return nullptr;
    return parent->type ? parent->document() : std::dynamic_pointer_cast<HYDocument>(object);
}

QString ApiObject::path() const {
    if (!type) return QStringLiteral("/api/v1");
    return parent->path() + '/' + type->name + '/' + QString::fromLatin1(QUrl::toPercentEncoding(id));
}

QVariantMap ApiObject::identifier() const {
    return {{"type", type->name}, {"id", id}};
}

QVariantMap ApiObject::resource() const {
    QVariantMap resource = identifier();
    resource.insert("attributes", type->attributes(*this));
    if (!document()) return resource;

    QVariantMap related = type->relationships ? type->relationships(*this) : QVariantMap();
    for (const ApiObject* above = parent.get(); above->type; above = above->parent.get())
        related.insert(above->type->singular, above->identifier());
    for (const ApiType* childType : ApiType::below(type)) {
        if (!childType->isListedByParent) continue;
        QVariantList children;
        for (const ApiMember& member : childType->members(*this))
            children.append(QVariantMap{{"type", childType->name}, {"id", member.id}});
        related.insert(childType->name, children);
    }
    for (QVariant& each : related) each = QVariantMap{{"data", each}};
    resource.insert("relationships", related);
    resource.insert("links", QVariantMap{{"self", path()}});
    return resource;
}

std::vector<Token> observeKeyPaths(Object& object, const QStringList& keyPaths, const Block& changed) {
    std::vector<Token> tokens;
    for (const QString& keyPath : keyPaths)
        tokens.push_back(object.observe(keyPath, New, [changed](const Change&) { changed(); }));
    return tokens;
}

Result<QString> requiredText(const ApiType::Attributes& attributes, const QString& key) {
    const auto text = stringValue(attributes.value(key));
    if (!text || text->isEmpty()) return apiError(400, "Missing " + key);
    return *text;
}

QVariantMap withDirectParameters(const ApiType::Attributes& attributes, const QString& key,
                                 const QVariantList& parameters) {
    QVariantMap values = mapValue(attributes.value(key)).value_or(QVariantMap());
    for (const QVariant& parameter : parameters)
        if (const QString name = parameter.toMap().value("key").toString();
            attributes.contains(name) && !values.contains(name))
            values.insert(name, attributes[name]);
    return values;
}

} // namespace vela
