#pragma once

#include "platform/object/Result.h"

#include <QByteArray>

namespace vela {

// The data in gzip format. No data stays no data. Never a part of the stream: an error when it could not be finished.
Result<QByteArray> gzippedData(const QByteArray& data);
// What was packed in that format; an error when it is broken, goes on behind its end, or has more than `most` bytes.
Result<QByteArray> unpackedData(const QByteArray& gzipped, qsizetype most);

} // namespace vela
