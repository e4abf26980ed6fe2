#pragma once

#include <QString>

namespace vela {

// Orders version texts: -1 when the first is older, 0 when they are equal, 1 when it is newer. Numbers count before
// letters, and letters order as development, alpha, beta, candidate, release: 1.0d5 < 1.0a1 < 1.0b2 < 1.0b10 < 1.0rc1
// < 1.0 < 1.0.1. A missing text is older than any other. Letters at both ends can be left out of account.
int compareVersion(const QString& version, const QString& withVersion, bool ignoreLetters = false);

// The whole number at the start of the text, after blanks; 0 without one, the nearest int when it is too large.
int leadingNumber(const QString& text);

// Whether the system release is at least the one named. Only tests call these.
bool NMRunningOnLeopardOrHigher();
bool NMRunningOnSnowLeopardOrHigher();
bool NMRunningOnLionOrHigher();
bool NMRunningOnMountainLionOrHigher();
bool NMRunningOnMavericksOrHigher();
bool NMRunningOnYosemiteOrHigher();
bool NMRunningOnElCapitanOrHigher();
bool NMRunningOnSierraOrHigher();
bool NMRunningOnHighSierraOrHigher();
bool NMRunningOnMojaveOrHigher();
bool NMRunningOnCatalinaOrHigher();
bool NMRunningOnBigSurOrHigher();
// "14.0 (23A344)"
QString NMSystemVersionString();

} // namespace vela
