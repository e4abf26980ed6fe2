#pragma once

#include "app/core/audio/players/TappablePlayer.h"
#include "platform/object/Object.h"
#include "platform/threads/Published.h"
#include "platform/threads/RealtimeSignal.h"

#include <array>
#include <optional>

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

    // Held weakly; but while sound plays it may live on until the main queue's next turn, and is then freed there. When
    // this returns the one before is not called any more for sound.
    void setDelegate(const Ref<HYPlayerTapDelegate>& delegate);

    void tapPrepare(uint32_t maximumFrames, const AudioStreamDescription& format) override;
    void tapProcess(const AudioBufferList& buffers, uint32_t frames) override;
    void tapFinalize() override;

private:
    // The real-time thread never drops a reference that it took, as that could be the last one: it leaves it here for
    // the main queue, and takes it back for the next call if it is still there.
    struct Link {
        const Weak<HYPlayerTapDelegate> delegate;
        mutable std::atomic<Ref<HYPlayerTapDelegate>*> left{nullptr}; // one of `places`
        mutable std::array<Ref<HYPlayerTapDelegate>, 2> places;       // one may just be emptied
        mutable size_t next = 0;                                      // the place that is free for sure
    };

    void setup() override;
    Ref<HYPlayerTapDelegate> delegate() const;
    void dropLeftReference();

    Published<Link> link_{std::make_unique<Link>()};
    std::optional<RealtimeSignal> referenceIsLeft_;
    AudioStreamDescription itemAudioFormat_;
    std::atomic<bool> isPrepared_{false};
};

} // namespace vela
