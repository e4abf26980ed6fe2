#include "Program.h"

#include "app/core/rendering/compositions/PortProtocol.h"
#include "platform/data/Bundle.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/PreciseTimer.h"
#include "platform/threads/Realtime.h"
#include "platform/threads/ThisThread.h"

namespace vela::testing {

namespace {

Ref<HYRenderer> rendererOf(const QString& name) {
    const auto composition = Composition::fromFile(Bundle::main().resource(name, "qtz", "Compositions"));
    EXPECT_TRUE(composition) << qPrintable(name);
    return make<HYRenderer>(composition);
}

} // namespace

Program::Program(Film& film, Sink sink)
    : film_(film), sink_(std::move(sink)), video_(rendererOf("SingleVideo")), title_(rendererOf("LowerThirds")) {
    target_.setup(Size);
    video_->setValue(0, "hyIn_InTransitionType");
    video_->setValue(true, HYProtocolInputOnAir);
}

void Program::warmUp() {
    render(0);
}

void Program::run(int64_t count, const std::function<void(uint64_t start)>& started) {
    makeThreadRealtime();
    drawings_.reserve(size_t(count));
    const uint64_t filmStart = film_.waitForStart();
    const auto tick = [this](uint64_t due) {
        const RealtimeScope scope;
        uint64_t none = 0;
        start_.compare_exchange_strong(none, due);
        ticks_.give();
    };
    HYPreciseTimer clock(double(Period) / 1e9, tick, tick, "velaCast:ProgramClock");
    ASSERT_TRUE(clock.startTimer());
    for (int64_t slot = 0; slot < count; ++slot) {
        ticks_.take();
        if (slot == 0) {
            firstNumber_ = std::llround(double(start_ - filmStart) / Period);
            started(start_);
        }
        const uint64_t due = start_ + uint64_t(slot) * Period;
        const uint64_t begun = drawings_.empty() ? due : std::max(due, drawings_.back().done);
        draw(slot);
        drawings_.push_back({due, begun, hostTime()});
    }
}

void Program::draw(int64_t slot) {
    video_->setValue(QVariant::fromValue(Image(film_.picture(firstNumber_ + slot))), "hyIn_VideoSourceAImage");
    const int64_t place = slot % Film::Pictures;
    title_->setValue(place >= TitleFrom && place < TitleTo, HYProtocolInputOnAir);
    sink_(slot, render(double(slot) / Film::Rate));
}

PixelBufferRef Program::render(double time) {
    Canvas& canvas = target_.beginPicture();
    EXPECT_TRUE(video_->renderAtTime(canvas, time));
    EXPECT_TRUE(title_->renderAtTime(canvas, time));
    return target_.finishPicture();
}

} // namespace vela::testing
