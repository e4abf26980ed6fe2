#pragma once

#include "platform/frames/MediaTime.h"

#include <QLocale>

namespace vela {

// Whether television in the locale's country runs at 30 pictures a second, and not at 25. So it does where the country
// is not known.
bool regionUsesNTSC(const QLocale& locale);
// How long a picture lasts: 1/30 s or 1/25 s.
MediaTime regionDefaultVideoFrameRate(const QLocale& locale);

} // namespace vela
