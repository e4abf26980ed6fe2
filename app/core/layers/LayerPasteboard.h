#pragma once

#include <QVariantMap>

namespace vela {

class HYVideoLayer;
class Show;

inline const QString HYLayerPasteboardType = QStringLiteral("com.nemba.marbeck.layerDragInternal");

// Without the values of secret inputs, however deep they lie: every program can read the clipboard, and a drag above
// it.
QVariantMap withoutSecretInputs(QVariantMap stored);

// What a drag or a copy of the layer carries under that type: the layer, its sources with all that they draw with, its
// files, and the show that it comes from.
QVariantMap layerPasteboardPropertyList(const HYVideoLayer& layer);

// Has what is dragged or copied out of a show say so. Things of shows of one origin have the same identifiers.
QVariantMap fromDocument(QVariantMap pasteboardPropertyList, const Show& show);
// Whether it comes from this very show, and not from a copy that is open too, or from an earlier run.
bool isFromDocument(const QVariantMap& pasteboardPropertyList, const Show& show);

} // namespace vela
