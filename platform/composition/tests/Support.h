#pragma once

#include "platform/composition/CompositionRenderer.h"
#include "platform/data/Json.h"
#include "platform/data/PropertyList.h"
#include "platform/graphics/Canvas.h"

#include <QImage>
#include <gtest/gtest.h>

namespace vela::testing {

// A composition out of the file's own structure, here written as JSON, by way of a property list. `root` is the state
// of the root patch.
inline QVariantMap dictionaryOf(const char* json) {
    const auto value = readJson(json);
    EXPECT_TRUE(value) << qPrintable(value.error().localizedDescription());
    return value.valueOr({}).toMap();
}

inline CompositionRef compositionOf(const QVariantMap& rootState, QVariantMap attributes = {}) {
    attributes.insert("rootPatch", QVariantMap{{"class", "Macro"}, {"state", rootState}});
    const auto data = writePropertyList(attributes);
    EXPECT_TRUE(data);
    return Composition::fromData(data.valueOr({}));
}
inline CompositionRef compositionOf(const char* rootState) {
    return compositionOf(dictionaryOf(rootState));
}

// The colour at a place that counts as in compositions: from the middle, y upwards, 1080 units high.
inline QColor colorAt(const PixelBufferRef& picture, double x, double y) {
    if (!picture) return {};
    const double scale = picture->height() / 1080.0;
    return PixelBuffer::image(picture).pixelColor(int(picture->width() / 2.0 + x * scale),
                                                  int(picture->height() / 2.0 - y * scale));
}

} // namespace vela::testing
