#include "app/core/sources/HYSourceCategory.h"

#include <algorithm>

namespace vela {

namespace {

using enum HYSourceCategory;
constexpr std::pair<HYSourceCategory, const char*> texts[] = {{Video, "Video"},
                                                              {Audio, "Audio"},
                                                              {VelaDials, "velaDials"},
                                                              {DesktopCapture, "Desktop Capture"},
                                                              {Media, "Media"},
                                                              {Data, "Data"},
                                                              {StreamingMedia, "Streaming Media"},
                                                              {Others, "Others"}};

} // namespace

QString stringFromSourceCategory(HYSourceCategory category) {
    for (const auto& [known, text] : texts)
        if (known == category) return QLatin1String(text);
    return QStringLiteral("(Unknown)");
}

HYSourceCategory sourceCategoryFromString(const QString& text) {
    for (const auto& [category, known] : texts)
        if (text == QLatin1String(known)) return category;
    return Others;
}

bool sourceCategoryComesBefore(HYSourceCategory a, HYSourceCategory b) {
    static constexpr HYSourceCategory order[] = {Video, Audio, VelaDials, DesktopCapture, Media, Data, Others};
    return std::ranges::find(order, a) < std::ranges::find(order, b);
}

} // namespace vela
