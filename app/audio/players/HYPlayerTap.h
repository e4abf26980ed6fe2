#pragma once

#include "object/Object.h"
#include "players/TappablePlayer.h"
#include "threads/Published.h"

namespace vela {

class HYPlayerTap;

class HYPlayerTapDelegate {
public:
    virtual ~HYPlayerTapDelegate() = default;
    // On the main queue.
    virtual void playerTapDidPrepare(const Ref<HYPlayerTap>& tap, const AudioStreamDescription& format) = 0;
    virtual void playerTapDidFinalize(const Ref<HYPlayerTap>& tap) = 0;
    // For each buffer, on the player's real-time thread. The samples may be changed.
    virtual void playerTapProcess(const AudioBufferList& buffers, const AudioStreamDescription& format,
                                  uint32_t frames) = 0;
};

// Lets a preview measure a player's sound, and change it before it is heard. Without a delegate it plays untouched.
class HYPlayerTap : public Object, public AudioTap {
public:
    // Null when the player has no sound, or can't be tapped.
    static Ref<HYPlayerTap> create(TappablePlayer& player);

    // Held weakly. When it returns the one before is not called any more for sound.
    void setDelegate(const Ref<HYPlayerTapDelegate>& delegate);

    void tapPrepare(uint32_t maximumFrames, const AudioStreamDescription& format) override;
    void tapProcess(const AudioBufferList& buffers, uint32_t frames) override;
    void tapFinalize() override;

private:
    Ref<HYPlayerTapDelegate> delegate() const;

    Published<Weak<HYPlayerTapDelegate>> delegate_{std::make_unique<Weak<HYPlayerTapDelegate>>()};
    AudioStreamDescription itemAudioFormat_;
    std::atomic<bool> isPrepared_{false};
};

} // namespace vela
