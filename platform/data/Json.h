#pragma once

#include "platform/object/Result.h"

#include <QVariant>

namespace vela {

// JSON of plain values: maps with text keys, lists, texts, finite numbers, booleans and null. Whole numbers stay exact
// over the whole 64-bit range. Anything else is an error of the Cocoa domain, code 3840, never an exception.
Result<QByteArray> writeJson(const QVariant& value, bool pretty = false);
Result<QVariant> readJson(const QByteArray& data);

// JSON's null, which is not the same as an absent value.
QVariant jsonNull();
bool isJsonNull(const QVariant& value);

} // namespace vela
