#pragma once

#include "app/base/uikit/values/HYMovingAverage.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "platform/frames/PixelBuffer.h"

namespace vela {

class HYSharedTextureHelper;

// A composition that changes the frames of one source. It may have sources of its own, such as a mask.
class HYFilter : public HYProtocolRenderer {
public:
    explicit HYFilter(const CompositionRef& composition);
    // Inputs with a default source begin with that.
    explicit HYFilter(const Ref<HYCompositionTemplate>& filterTemplate);
    ~HYFilter() override;

    Property<QString> identifier{this, "identifier"}; // a new UUID; whoever restores a filter replaces it
    Property<Weak<Object>> parentSource{this, "parentSource"};

    // For its own sources, when it is drawn apart from a source, which sees to them itself. The first target stays
    // until it is deactivated.
    void activateForRenderingTarget(HYRenderingTarget target) { activateSourcesForRenderingTarget(target); }
    void deactivate() { deactivateSources(); }
    bool activated() const { return sourcesActive(); }
    // Unless the composition says otherwise.
    bool isOutputOpaque() const;
    // Of the result, as of the last render; none when the composition asks for no size.
    std::optional<QSize> requestedSize() const;

    // The picture after this filter: in the size that the composition asks for, else in `size`. Null when nothing could
    // be drawn. On the thread that renders it; the time that it takes is metered.
    PixelBufferRef filteredPicture(const Image& picture, QSize size, double time);
    // What the filter before this one gave last, for editors; null for the first of a source. From any thread.
    PixelBufferRef pictureBefore() const;
    void setPictureBefore(const PixelBufferRef& picture);
    // On that thread too, when it is done with the filter. Another one may go on with it.
    void finishFiltering();

    // Nanoseconds, of the last eight renders. From any thread.
    uint64_t updateTimeRequiredToRender(uint64_t duration);
    uint64_t averagedTimeRequiredToRender() const;
    void resetFilterPerformanceMetering();

protected:
    void setup() override;

private:
    bool draw(QSize size, double time);

    std::unique_ptr<HYSharedTextureHelper> target_; // of the thread that renders
    mutable std::mutex mutex_;                      // for the next two
    HYMovingAverage renderTimes_{8};
    PixelBufferRef pictureBefore_;
};

} // namespace vela
