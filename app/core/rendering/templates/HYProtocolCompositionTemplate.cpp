#include "app/core/rendering/templates/HYProtocolCompositionTemplate.h"

#include "app/core/rendering/compositions/PortClasses.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/InputDescription.h"
#include "platform/composition/Port.h"
#include "platform/data/Bundle.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/graphics/PictureFile.h"

namespace vela {

QString HYProtocolCompositionTemplate::templateCompositionIdentifierKey() const {
    return HYProtocolPropertyLayerIdentifier;
}

QString HYProtocolCompositionTemplate::templateVersionKey() const {
    return HYProtocolPropertyLayerVersion;
}

bool HYProtocolCompositionTemplate::updateTemplateWithCompositionURL(const QUrl& url) {
    if (!HYCompositionTemplate::updateTemplateWithCompositionURL(url)) return false;
    commonInit();
    return true;
}

void HYProtocolCompositionTemplate::commonInit() {
    const auto text = [this](const QString& key) { return stringValue(rootValueForKey(key)); };
    isConformingToLayerProtocol = rootValueForKey(QStringLiteral("protocols")).toList().contains(HYProtocolLayer);
    isDebugComposition = boolValue(rootValueForKey(HYProtocolPropertyDebug)).value_or(false);
    protocolVersion = doubleValue(rootValueForKey(HYProtocolVersion)).value_or(1.0);
    descriptionText = text(QStringLiteral("description")).value_or(QString());
    tagline = text(HYProtocolPropertyTagline).value_or(descriptionText());
    previewImage = strangersPicture(dataValue(rootValueForKey(HYProtocolPropertyPreviewImage)).value_or(QByteArray()));
    sortKey = text(HYProtocolPropertySortKey).value_or(QStringLiteral("ZZZZZZZZZZZ"));
    isCategoryHeadline = false;
    sortOrderWithinCategory = int(integerValue(rootValueForKey(HYProtocolPropertyCategorieSortOrder)).value_or(99999));

    const auto names = text(HYProtocolPropertyCategories);
    const QString single = text(QStringLiteral("category")).value_or(QStringLiteral("Miscellaneous"));
    const QStringList all = names ? names->split(u',') : QStringList(single);
    categoryArray = all;
    QStringList quoted;
    for (const QString& name : all)
        if (!name.isEmpty()) quoted.append(name.startsWith(u'"') ? name : u'"' + name + u'"');
    categories = quoted.join(u',');
    category = Bundle::main().localizedString(QStringLiteral("LayerCategory") + all.first(), all.first());
    originalName = name();
}

QString nm_apiTypeForQCPortType(const QString& portType, bool menu) {
    if (menu) return QStringLiteral("enum");
    static const QHash<QString, QString> types{
        {PortTypeBoolean, QStringLiteral("boolean")}, {PortTypeIndex, QStringLiteral("integer")},
        {PortTypeNumber, QStringLiteral("number")},   {PortTypeString, QStringLiteral("string")},
        {PortTypeColor, QStringLiteral("color")},     {PortTypeImage, QStringLiteral("image")},
        {PortTypeStructure, QStringLiteral("object")}};
    return types.value(portType, portType);
}

QVariantList HYProtocolCompositionTemplate::apiParameterDescriptions() {
    const CompositionRef known = composition();
    if (!known) return {};
    const QVariantMap& attributes = known->attributes();
    QVariantList result;
    for (const QString& key : PortClasses(*known).visibleInputKeys)
        if (!key.startsWith(HYProtocolInputPrefix) && mapValue(attributes.value(key)))
            result.append(apiInputDescription(key, attributes, defaultValueForInputKey(key)));
    return result;
}

QStringList HYProtocolCompositionTemplate::writableTypesForPasteboard() {
    return {QStringLiteral("com.nemba.marbeck.layer-template")};
}

QVariantMap HYProtocolCompositionTemplate::pasteboardPropertyList() const {
    return {{QStringLiteral("identifier"), identifier()},
            {QStringLiteral("layerTemplateIdentifier"), compositionIdentifier()},
            {QStringLiteral("version"), version()},
            {QStringLiteral("compositionURL"), compositionURL().toString(QUrl::FullyEncoded)}};
}

void HYProtocolCompositionTemplate::setIsUserFavorite(bool isFavorite) {
    const QString own = compositionIdentifier();
    UserDefaults::standard().updateValue(HYLayerTemplatesUserFavorites, [&](const QVariant& stored) {
        QVariantList favorites = stored.toList();
        if (!isFavorite)
            favorites.removeAll(own);
        else if (!favorites.contains(own))
            favorites.append(own);
        return favorites;
    });
    isFavorited = isFavorite;
}

} // namespace vela
