#pragma once

#include "app/kinds/devices/HYDevice.h"
#include "app/kinds/media/movies/HYMoviePlayerSource.h"

namespace vela {

// A film in a loop that looks like a camera, to build and show a show without one. It is made of a film that is added
// while Ctrl and Super are held.
class HYFakeDeviceSource : public HYMoviePlayerSource {
public:
    using HYMoviePlayerSource::HYMoviePlayerSource;
    // Numbered as the show's next camera.
    static Ref<HYFakeDeviceSource> withFileReference(const Ref<Show>& show, const Ref<HYFileReference>& file);

    // For the settings of a camera; the film plays whatever they hold.
    Property<Ref<HYDevice>> videoDevice{this, "videoDevice"}, audioDevice{this, "audioDevice"};
    Property<bool> dynamicsUnitActive{this, "dynamicsUnitActive", true};
    Property<QList<int>> chosenChannels{this, "channelMap", {0, 0}};

    bool hasVideo() const override { return true; }
    bool hasAudio() const override { return bool(audioDevice()); }
    quint64 availableMediaControls() const override { return 0; }
    bool showMediaControls() const override { return false; }
    QString summaryLine() const override;
    QIcon defaultLayerSettingIcon() const override;
    void updateQuicklookInformation() override {}
    void fileReferenceDidChange() override;
    QStringList keyPathsAffecting(const QString& key) const override;

protected:
    void setup() override;
};

} // namespace vela
