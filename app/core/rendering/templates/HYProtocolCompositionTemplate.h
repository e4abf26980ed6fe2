#pragma once

#include "app/core/rendering/templates/HYCompositionTemplate.h"

#include <QImage>
#include <QStringList>

namespace vela {

// The template of a composition that speaks the port protocol: behind layers and composition sources.
class HYProtocolCompositionTemplate : public HYCompositionTemplate {
public:
    Property<bool> isCategoryHeadline{this, "isCategoryHeadline"}; // no composition, but a heading in lists
    Property<bool> isConformingToLayerProtocol{this, "isConformingToLayerProtocol"};
    Property<bool> isDebugComposition{this, "isDebugComposition"};
    Property<int> sortOrderWithinCategory{this, "sortOrderWithinCategory", 99999};
    Property<QString> tagline{this, "tagline"};
    Property<QString> category{this, "category"}; // the main one, in the user's language
    Property<QString> sortKey{this, "sortKey", QStringLiteral("ZZZZZZZZZZZ")};
    Property<qint64> sortIndex{this, "sortIndex"};              // of the main category
    Property<QString> categories{this, "categories"};           // "Titles","Sports": for searching
    Property<QStringList> categoryArray{this, "categoryArray"}; // the main one first
    Property<QString> descriptionText{this, "descriptionText"};
    Property<QImage> previewImage{this, "previewImage"};

    // What remote control is told of each input that users may set, in the composition's order.
    QVariantList apiParameterDescriptions();
    // What a drag from a list carries.
    static QStringList writableTypesForPasteboard();
    QVariantMap pasteboardPropertyList() const;
    // The user's favourites are remembered by composition identifier, for all documents.
    void setIsUserFavorite(bool isFavorite);

    bool updateTemplateWithCompositionURL(const QUrl& url) override;

protected:
    QString templateCompositionIdentifierKey() const override;
    QString templateVersionKey() const override;

private:
    void commonInit();
};

// "number", "enum" and so on for a type of port.
QString nm_apiTypeForQCPortType(const QString& portType, bool menu);

inline const QString HYLayerTemplatesUserFavorites = QStringLiteral("HYLayerTemplatesUserFavorites");

} // namespace vela
