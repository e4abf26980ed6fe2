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
// Whether it was made of a layer of this very show, and not of a copy that is open too, or in an earlier run.
bool isFromDocument(const QVariantMap& pasteboardPropertyList, const Show& show);

} // namespace vela
