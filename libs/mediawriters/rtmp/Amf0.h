#pragma once

#include <QByteArray>
#include <QVariantMap>

namespace vela {

// The values that RTMP commands carry: numbers, truths, texts, objects and null.
QByteArray amf0(const QVariantList& values);
// An object in the form that descriptions of streams use.
QByteArray amf0EcmaArray(const QVariantMap& values);
// The values up to the first that is damaged or of another kind.
QVariantList readAmf0(QByteArrayView bytes);

} // namespace vela
