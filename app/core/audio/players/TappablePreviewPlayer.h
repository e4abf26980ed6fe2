#pragma once

#include "app/core/audio/players/TappablePlayer.h"

namespace vela {

class PreviewPlayer;

// Lets a tap into the sound of a preview player. Needed only while that is done: the player itself keeps the tap.
class TappablePreviewPlayer : public TappablePlayer {
public:
    explicit TappablePreviewPlayer(const Ref<PreviewPlayer>& player) : player_(player) {}
    // Opens the file, which takes some milliseconds.
    bool hasAudioTrack() const override;
    // Null takes the tap away.
    bool setAudioTap(const Ref<AudioTap>& tap) override;

private:
    const Ref<PreviewPlayer> player_;
};

} // namespace vela
