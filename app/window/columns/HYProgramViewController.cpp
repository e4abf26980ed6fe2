#include "app/window/columns/HYProgramViewController.h"

#include "app/base/shell/windows/SharedWindows.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/buttons/HYThemeButton.h"
#include "app/base/uikit/controls/kit/Card.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/base/uikit/controls/windows/Panels.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/mixes/HYAudioMixConfiguration.h"
#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/Show.h"
#include "app/core/undo/HYUndoManager.h"
#include "app/window/columns/MonitorView.h"
#include "app/window/mixer/HYAudioControl.h"
#include "app/window/mixer/HYAudioMixConfigurationManagerWindowController.h"
#include "app/window/mixer/MixLevels.h"
#include "app/window/previews/HYRenderingEngineView.h"
#include "platform/data/Bundle.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Binding.h"
#include "platform/ui/Images.h"

#include <QHBoxLayout>

namespace vela {

namespace {
constexpr int StripHeight = 44, ControlHeight = 24;
}

Ref<HYAudioMixConfiguration> HYProgramViewController::masterMix() const {
    const auto show = document();
    return show ? show->audioMixer->masterMixConfiguration() : nullptr;
}

Ref<UndoManager> HYProgramViewController::undoManager() const {
    const auto show = document();
    return show ? show->undoManager() : nullptr;
}

void HYProgramViewController::setup() {
    const auto mix = masterMix();
    dynamicsWereEnabled_ = mix->dynamicsEffectIsEnabled();
    observations_.push_back(mix->observe(this, "outputVolume", New | Old, [this](const Change& change) {
        masterVolumeDidChange(change.old<double>(), change.value<double>());
    }));
    observations_.push_back(mix->observe(this, "dynamicsEffectIsEnabled", [this](const Change&) {
        dispatch_async_to_main_if_needed([self = refOf(this)] { self->masterDynamicsDidChange(); });
    }));
    addAction(
        "toggleMasterDynamics:", [mix](auto&) { mix->setDynamicsEffectIsEnabled(!mix->dynamicsEffectIsEnabled()); },
        [mix](MenuItem& item) {
            item.setState(mix->dynamicsEffectIsEnabled());
            return true;
        });
    addAction("showAudioMixPanel:", [this, mix](auto&) {
        HYAudioMixConfigurationManagerWindowController::shared().showMix(document()->audioMixer, mix->mixID());
    });
    addAction("showMasterDynamicsSettingsPanel:", [this](auto&) { showMasterDynamicsSettingsPanel(); });
}

void HYProgramViewController::cleanup() {
    deleteWidget(std::exchange(masterDynamicsSettingsPanel_, nullptr));
    MonitorViewController::cleanup();
}

// ---- The views

QWidget* HYProgramViewController::loadView() {
    QWidget* view = makeView(HYTheme::sharedTheme().programViewBackgroundColor, 375);
    view->layout()->addWidget(makeSoundStrip());
    return view;
}

void HYProgramViewController::viewDidLoad() {
    const auto show = document();
    header()->titleLabel()->setText("Program Output");
    header()->addButton("VideoPopUpIcon", "showOutputPreviewPanel:", "Show the program in a window");
    monitor()->picture->updateRenderingEngine(show->programRenderingEngine);
    observations_.push_back(show->layers->layersController->observe(this, "arrangedObjects", Initial,
                                                                    [this](const Change&) { updateInfoText(); }));
    observations_.push_back(show->showController->showState.observe(
        this,
        [this](HYLiveState state) {
            monitor()->setFrameColor(state == HYLiveState::Off ? QColor()
                                                               : HYTheme::sharedTheme().colorForLiveState(int(state)));
        },
        New | Initial));
}

void HYProgramViewController::updateInfoText() {
    const auto show = document();
    monitor()->setInfoText(show && show->layers->layersController->arrangedObjects.isEmpty()
                               ? "To display video in the Program Output, add a video source to Sources and drag it to "
                                 "the Layer Stack. Click the Layer's Live button to turn it on."
                               : "");
}

QWidget* HYProgramViewController::makeSoundStrip() {
    const HYTheme& theme = HYTheme::sharedTheme();
    auto* mute = new HYThemeButton(imageNamed("SpeakerActive", {}, theme.audioColor));
    mute->setObjectName("masterMixMuted");
    mute->setAlternateImage(imageNamed("SpeakerInactive"));
    mute->setAudioButton(HYThemeButton::ActiveInactive);
    mute->inactiveBackgroundColor = theme.sourceRepositoryCellColorSelected;
    mute->activeBackgroundColor = theme.muteColor();
    mute->setIsToggle(true);
    mute->setFixedWidth(32);
    mute->setToolTip("Mute the program mix");
    bindControl(mute, "value", masterMix(), "mute");

    auto* mixes = new Button("Mixes…", "showAudioMixPanel:");

    auto* strip = new QWidget;
    strip->setFixedHeight(StripHeight - Card::distance); // the rest is the margin of the picture
    auto* row = new QHBoxLayout(strip);
    row->setContentsMargins(Card::distance, 0, Card::distance, Card::distance);
    row->setSpacing(Card::distance);
    for (QWidget* control : std::initializer_list<QWidget*>{mute, makeFader(), makeDynamicsButton(), mixes}) {
        control->setFixedHeight(ControlHeight);
        row->addWidget(control);
    }
    row->setStretch(1, 1);
    return strip;
}

QWidget* HYProgramViewController::makeFader() {
    auto* fader = new HYAudioControl;
    fader->setObjectName("mainVolumeSlider");
    fader->setToolTip("Volume of the program mix");
    fader->setAccessibleName(fader->toolTip());
    fader->setDrawBackground(false);
    fader->setLevelSource(levelSourceForMix(document()->audioMixer, masterMix()->mixID()));
    bindControl(fader, "value", masterMix(), "outputVolume");
    bindControl(fader, "muted", masterMix(), "mute");
    return meterWell(fader);
}

Button* HYProgramViewController::makeDynamicsButton() {
    auto* button = new Button("Dynamics");
    button->setToolTip("The compressor of the program mix");
    auto* menu = new Menu({}, button);
    menu->addItem("Enable Dynamics", "toggleMasterDynamics:")->setTarget(this);
    menu->addItem("Dynamics Settings…", "showMasterDynamicsSettingsPanel:")->setTarget(this);
    QObject::connect(button, &Button::clicked, menu,
                     [=] { menu->popup(button->mapToGlobal(button->rect().bottomLeft())); });
    return button;
}

void HYProgramViewController::showMasterDynamicsSettingsPanel() {
    auto& panel = masterDynamicsSettingsPanel_;
    if (!panel || !panel->isVisible()) {
        deleteWidget(std::exchange(panel, nullptr));
        QWidget* content = masterMix()->dynamicsEffectViewWithSize({150, 150});
        if (!content) return;
        panel = new HYAutoResizingPanel(view()->window(), content, "Program Mix Dynamics",
                                        "AudioOutputSettingsWindowFrame");
    }
    panel->show();
    panel->raise();
    panel->activateWindow();
    moveWindowIfOccludedByAnyFullscreenOutputDestination(panel);
}

// ---- Undo

void HYProgramViewController::masterVolumeDidChange(double before, double now) {
    const auto manager = undoManager();
    if (!manager || before == now) return;
    manager->registerUndoOfValue(masterMix(), "outputVolume", before);
    manager->setActionName(Bundle::main().localizedString("UndoActionMasterVolume", "Change Program Volume"));
}

void HYProgramViewController::masterDynamicsDidChange() {
    const auto mix = masterMix();
    if (!mix) return;
    const bool before = std::exchange(dynamicsWereEnabled_, mix->dynamicsEffectIsEnabled());
    const auto manager = undoManager();
    if (!manager || before == dynamicsWereEnabled_) return;
    manager->registerUndo(mix, [before](HYAudioMixConfiguration& same) { same.setDynamicsEffectIsEnabled(before); });
    manager->setActionName(Bundle::main().localizedString("UndoActionMasterDynamicsActive", "Program Dynamics On/Off"));
}

} // namespace vela
