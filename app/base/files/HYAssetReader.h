#pragma once

#include "platform/media/Asset.h"

#include <QUrl>

namespace vela {

// The sound of a media file, decoded into memory as a whole and handed out piece by piece, over and over.
// Only tests call this.
class HYAssetReader {
public:
    // Null for what is no media file. Without sound there are no samples.
    static std::unique_ptr<HYAssetReader> withUrl(const QUrl& url);
    static std::unique_ptr<HYAssetReader> withUrlString(const QString& text) { return withUrl(QUrl(text)); }
    // A resource of the application.
    static std::unique_ptr<HYAssetReader> withAssetName(const QString& name, const QString& extensionName);

    // The next piece: after the last one, the first again. Null when there are none.
    SampleBufferRef audioSample();

private:
    HYAssetReader() = default;
    std::vector<SampleBufferRef> audioSamples_;
    size_t counter_ = 0;
};

} // namespace vela
