#pragma once

#include <QString>

namespace vela {

// The group that a source joins by itself. Stored as the number.
enum class HYSourceCategory {
    Video = 10,
    Audio = 20,
    VelaDials = 30,
    DesktopCapture = 40,
    Media = 50,
    Data = 51,
    StreamingMedia = 52,
    Others = 60,
};

// "(Unknown)" for any other number.
QString stringFromSourceCategory(HYSourceCategory category);
// `Others` for any other text.
HYSourceCategory sourceCategoryFromString(const QString& text);
// The order of groups: that of the numbers, but StreamingMedia and unknown ones come last, none before the other.
bool sourceCategoryComesBefore(HYSourceCategory a, HYSourceCategory b);

} // namespace vela
