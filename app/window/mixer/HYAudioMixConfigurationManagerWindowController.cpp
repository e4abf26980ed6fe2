#include "app/window/mixer/HYAudioMixConfigurationManagerWindowController.h"

#include "app/base/shell/windows/SharedWindows.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/show/ShowWindow.h"
#include "app/window/mixer/HYAudioMixConfigurationManagerViewController.h"
#include "platform/threads/Queue.h"

#include <QLayout>
#include <QWindow>

namespace vela {

HYAudioMixConfigurationManagerWindowController& HYAudioMixConfigurationManagerWindowController::shared() {
    static auto& controller = *new Ref<HYAudioMixConfigurationManagerWindowController>(
        make<HYAudioMixConfigurationManagerWindowController>());
    return *controller;
}

void HYAudioMixConfigurationManagerWindowController::windowDidLoad() {
    manager_ = make<HYAudioMixConfigurationManagerViewController>();
    setContentController(manager_);
    window()->setWindowTitle("Audio Mixes");
    window()->setWindowFlags(Qt::Tool);
    window()->setAttribute(Qt::WA_QuitOnClose, false);
    window()->layout()->setSizeConstraint(QLayout::SetFixedSize);
    window()->setFocus(); // and no control in it, which would keep arrows and Space to itself
    setFrameAutosaveName("HYAudioMixConfigurationManagerWindowPosition");
}

void HYAudioMixConfigurationManagerWindowController::showMix(const Ref<HYAudioGraph>& engine, uint32_t mix) {
    if (!engine->masterMixConfiguration()) return;
    setAudioEngine(engine, mix);
    stayInFrontOf(operatorsWindow());
    showWindowOf(*this);
}

// The window manager hears of it when the window is shown.
void HYAudioMixConfigurationManagerWindowController::stayInFrontOf(QWidget* other) {
    window()->winId(); // makes its handle
    QWindow* const own = window()->windowHandle();
    if (!other || other == window() || own->transientParent() == other->windowHandle()) return;
    window()->hide();
    own->setTransientParent(other->windowHandle());
}

void HYAudioMixConfigurationManagerWindowController::followAudioEngine(const Ref<HYAudioGraph>& engine) {
    if (isVisible() && engine != engine_.lock()) setAudioEngine(engine, HYAudioNoMix);
}

void HYAudioMixConfigurationManagerWindowController::setAudioEngine(const Ref<HYAudioGraph>& engine, uint32_t mix) {
    const auto program = engine->masterMixConfiguration();
    if (!program) return;
    QWidget* window = this->window();
    if (engine != engine_.lock())
        for (const auto& show : HYDocumentController::sharedDocumentController().documents())
            if (show->audioMixer == engine) giveWindow(show, window);
    engine_ = engine;
    manager_->showMix(engine, mix);
    endToken_ = program->mixID.observe(this, [this](uint32_t bus) {
        if (bus != HYAudioNoMix) return;
        Queue::main().async([this] {
            if (manager_->hasMixes()) return; // another show's by now
            manager_->showMix(nullptr, HYAudioNoMix);
            close();
        });
    });
}

} // namespace vela
