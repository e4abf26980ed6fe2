#include "app/remote/api/ApiSelection.h"

#include "app/remote/server/RemoteExchange.h"

namespace vela {

static QVariantMap only(const QVariantMap& all, const QStringList& keys) {
    QVariantMap kept;
    for (const QString& key : keys)
        if (all.contains(key)) kept.insert(key, all[key]);
    return kept;
}

Result<ApiSelection> ApiSelection::of(const HttpServerRequest& request) {
    static const QString attributes = QStringLiteral("data.attributes");
    ApiSelection selection;
    for (const auto& [name, value] : request.parameters()) {
        if (name.startsWith("fields[") && name.endsWith(']'))
            selection.fields_.append({name.mid(7).chopped(1), value.split(',')});
        if (name != "include") continue;
        selection.keepsOnlyAttributes_ = true;
        const QString attribute = value.startsWith(attributes + '.') ? value.mid(attributes.size() + 1) : QString();
        if (!attribute.isEmpty() && !attribute.contains('.') && !attribute.contains(','))
            selection.fields_.append({"attributes", {attribute}});
        else if (value != attributes)
            return apiError(400, "Only data.attributes or data.attributes.NAME can be included.");
    }
    return selection;
}

QVariantMap ApiSelection::cut(QVariantMap resource) const {
    QVariantMap attributes = resource.value("attributes").toMap();
    for (const auto& [owner, keys] : fields_) {
        if (owner == "attributes" || owner == resource.value("type"))
            attributes = only(attributes, keys);
        else if (attributes.value(owner).typeId() == QMetaType::QVariantMap)
            attributes[owner] = only(attributes[owner].toMap(), keys);
    }
    resource["attributes"] = attributes;
    return keepsOnlyAttributes_ ? only(resource, {"type", "id", "attributes"}) : resource;
}

QVariantMap ApiSelection::document(const QVariant& data, const QString& selfLink) const {
    const bool isList = data.typeId() == QMetaType::QVariantList;
    QVariantList resources = isList ? data.toList() : QVariantList{data};
    for (QVariant& resource : resources) resource = cut(resource.toMap());
    return {{"data", isList ? resources : resources.first()}, {"links", QVariantMap{{"self", selfLink}}}};
}

} // namespace vela
