#pragma once

#include "Film.h"
#include "app/core/rendering/HYSharedTextureHelper.h"
#include "app/core/rendering/compositions/HYRenderer.h"
#include "platform/threads/Locks.h"

namespace vela::testing {

// Draws the program in real time: the film, and over it a lower third that comes and goes. One picture for each tick of
// a real-time clock; when a picture takes too long, the next ones follow as fast as they can, and none is left out.
class Program {
public:
    static constexpr QSize Size = Film::Size;
    static constexpr uint64_t Period = 1'000'000'000 / Film::Rate; // ns
    // The lower third is on air for these pictures of every ten seconds.
    static constexpr int TitleFrom = 60, TitleTo = 210;

    // Takes each picture, on the thread that draws, and must not hold it up.
    using Sink = std::function<void(int64_t slot, const PixelBufferRef& picture)>;

    Program(Film& film, Sink sink);
    // To be called on one thread. What takes long the first time is done before the program begins.
    void warmUp();
    // Draws that many pictures once the film plays; `started` learns when the first one is due, in host time.
    void run(int64_t count, const std::function<void(uint64_t start)>& started);

    struct Drawing {
        uint64_t due, begun, done; // `begun`: when it was due and the one before was done
    };
    const std::vector<Drawing>& drawings() const { return drawings_; }
    // Of the film's picture in the first slot.
    int64_t firstNumber() const { return firstNumber_; }

private:
    void draw(int64_t slot);
    PixelBufferRef render(double time);

    Film& film_;
    const Sink sink_;
    const Ref<HYRenderer> video_, title_;
    HYSharedTextureHelper target_;
    Semaphore ticks_;
    std::atomic<uint64_t> start_{0};
    int64_t firstNumber_ = 0;
    std::vector<Drawing> drawings_;
};

} // namespace vela::testing
