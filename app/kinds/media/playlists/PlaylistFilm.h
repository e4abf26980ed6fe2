#pragma once

#include "app/kinds/media/movies/HYMoviePlayerSource.h"
#include "app/kinds/media/playlists/HYPlaylistItem.h"
#include "app/kinds/media/playlists/PlaylistVoice.h"

namespace vela {

// Plays one item of a playlist, once. It belongs to no show, and its sound goes to its voice.
class PlaylistFilm : public HYMoviePlayerSource {
public:
    explicit PlaylistFilm(const Ref<HYPlaylistItem>& item) : HYMoviePlayerSource(nullptr), item(item) {}

    const Ref<HYPlaylistItem> item;
    const std::shared_ptr<PlaylistVoice> voice = std::make_shared<PlaylistVoice>();

    // True also when the film could not be opened.
    bool hasEnded() const { return remainingTime() == 0; }
    void updateQuicklookInformation() override {} // nobody sees its icon

protected:
    Seconds patience() const override { return playingPatience; } // it is opened ahead
    void soundDidEnd() override { voice->markEnd(); }
    void soundDidStop() override { voice->clear(); }
    void pauseSound(bool paused) const override { voice->isPaused = paused; }
};

} // namespace vela
