#pragma once

#include "platform/media/Asset.h"

#include <functional>

namespace vela {

// Takes pictures out of a film: for each time the one that is shown then, exactly. Works on a thread of its own.
class ImageGenerator {
public:
    enum class Result { Succeeded, Failed, Cancelled };
    // The requested time; the picture, upright when asked for; the time at which it begins; what went wrong.
    using Handler = std::function<void(const MediaTime& requested, const PixelBufferRef& image, const MediaTime& actual,
                                       Result result, const Error& error)>;

    explicit ImageGenerator(AssetRef asset);
    ~ImageGenerator(); // cancels, and does not wait
    ImageGenerator(const ImageGenerator&) = delete;

    const AssetRef& asset() const { return asset_; }
    // Turns pictures upright.
    void setAppliesPreferredTrackTransform(bool applies);
    // Pictures are made smaller to fit inside, never larger. Empty: natural size.
    void setMaximumSize(QSize size);

    // Calls the handler exactly once for each time, on the generator's thread, in the order of the list.
    void generateImages(const std::vector<MediaTime>& times, Handler handler);
    // What has not been made by now is answered as cancelled.
    void cancelAllImageGeneration();
    // The picture at the time, made by the calling thread after what runs already.
    vela::Result<PixelBufferRef> copyImage(const MediaTime& time, MediaTime* actual = nullptr);

private:
    struct State;
    const AssetRef asset_;
    std::shared_ptr<State> state_;
};

} // namespace vela
