#pragma once

#include <QString>

namespace vela {

// An input that is given a structure: "Latest" has up to 24 comments that are there now, the newest last, each with the
// second in which it was "Received", which no other has; "Total" counts all that have come. "Session" is another number
// each time that the show is open: only within it can those seconds be compared.
inline const QString HYProtocolInputLatestComments = QStringLiteral("hyIn_LatestComments");

} // namespace vela
