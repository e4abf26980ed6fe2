// A kind of source that does only what its test tells it.
#pragma once

#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/rendering/templates/HYFilterTemplateRepository.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/base/SourceFilters.h"
#include "platform/testing/Testing.h"

#include <gtest/gtest.h>

namespace vela::testing {

class ProbeSource : public HYSource {
public:
    explicit ProbeSource(const Ref<Show>& show = nullptr) : HYSource(show) {}
    Property<int> latency{this, "latency", 120};
    static const Fields fields;

    HYSourceCategory category() const override { return HYSourceCategory::Video; }
    HYVideoSourceType type() const override { return HYVideoSourceType::Live; }
    QString summaryLine() const override { return QString::number(latency()); }
    bool shouldUseFrameScheduler() const override { return hasPace; }
    VideoFrameRef getVideoFrameForTime(double time) override {
        if (whenAsked) whenAsked();
        return HYSource::getVideoFrameForTime(time);
    }

    // One of the filters that come with the application.
    Ref<HYFilter> addFilter(const QString& name) {
        auto& repository = HYFilterTemplateRepository::sharedFilterTemplateRepository();
        EXPECT_TRUE(spinUntil([&] { return repository.templatesLoaded(); }, 30000));
        return filterChain().addNewFilterFromTemplate(
            repository.templateForCompositionIdentifier("com.nemba.velacast.filter." + name));
    }

    bool hasPace = true;
    std::function<void()> whenAsked;
    std::atomic<int> starts = 0, stops = 0;

protected:
    void didActivate() override {
        HYSource::didActivate();
        ++starts;
    }
    void didDeactivate() override {
        HYSource::didDeactivate();
        ++stops;
    }
};

inline VideoFrameRef frameAt(double seconds, const QColor& color = Qt::red, QSize size = {32, 16}) {
    QImage image(size, QImage::Format_RGB32);
    image.fill(color);
    auto frame = std::make_shared<NMCoreVideoFrame>(PixelBuffer::fromImage(image));
    frame->setPresentationTimestamp(MediaTime::fromSeconds(seconds, 1000));
    return frame;
}

} // namespace vela::testing
