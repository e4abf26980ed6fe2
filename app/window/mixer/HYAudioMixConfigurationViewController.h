#pragma once

#include "app/core/audio/mixes/HYAudioMixConfiguration.h"
#include "platform/ui/ViewController.h"

class QScrollArea;

namespace vela {

class DynamicsPopover;
class HYAudioControl;
class HYVideoLayer;
class SegmentedControl;

// One mix: what leaves it, with mute and dynamics, and how each layer is heard in it. Main thread.
class HYAudioMixConfigurationViewController : public ViewController {
public:
    HYAudioMixConfigurationViewController(const Ref<HYAudioGraph>& engine, const Ref<HYAudioMixConfiguration>& mix);
    // Lets go of the mix.
    void cleanup();

    Property<Ref<HYAudioMixConfiguration>> mixConfiguration;
    Computed<bool> layerVolumesAreEnabled{
        this, "layerVolumesAreEnabled", {"mixConfiguration.followsMasterMixLayerVolumes"}, [this] {
            const auto mix = mixConfiguration();
            return mix && (!mix->followsMasterMixLayerVolumes() || mix->isMasterMixConfiguration());
        }};

protected:
    QWidget* loadView() override;
    void viewDidLoad() override;

private:
    using Row = HYAudioMixConfiguration::Row;
    QWidget* makeOutputStrip();
    void updateRows();
    QWidget* namesOf(const Ref<HYVideoLayer>& layer, const QList<QWidget*>& controls);
    void updateMuteStates();
    void segmentWasPressed(int segment);
    void follow(const QString& keyPath, void (HYAudioMixConfigurationViewController::*update)());

    const Weak<HYAudioGraph> engine_;
    Ref<DynamicsPopover> dynamics_;
    SegmentedControl* segmentedControl_ = nullptr;
    QScrollArea* mixTableView_ = nullptr;
    QList<std::pair<Ref<Row>, HYAudioControl*>> faders_;
    std::vector<Token> tokens_, nameTokens_;
};

} // namespace vela
