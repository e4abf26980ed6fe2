#include "app/window/mixer/HYAudioMixConfigurationManagerViewController.h"

#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/window/mixer/HYAudioMixConfigurationViewController.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

namespace {

const QString lastMixKey = QStringLiteral("LastSelectedAudioMix");

uint32_t lastMixOf(const HYAudioGraph& engine) {
    const uint32_t bus = UserDefaults::standard().value(lastMixKey).toMap().value(engine.contextIdentifier()).toUInt();
    const auto mix = engine.configurationForMix(bus);
    return mix && mix->isPublic() ? bus : engine.masterMixID();
}

} // namespace

QWidget* HYAudioMixConfigurationManagerViewController::loadView() {
    auto* view = new QWidget;
    view->setMinimumWidth(560);
    chooser_->delegate = refOf(this);
    chooser_->labelTitle = "Mix:";
    addChild(chooser_, view);
    return view;
}

bool HYAudioMixConfigurationManagerViewController::hasMixes() const {
    const auto engine = chooser_->audioEngine.lock();
    const auto program = engine ? engine->masterMixConfiguration() : nullptr;
    return program && program->mixID() != HYAudioNoMix;
}

void HYAudioMixConfigurationManagerViewController::showMix(const Ref<HYAudioGraph>& engine, uint32_t mix) {
    if (const auto before = std::exchange(mixView_, nullptr)) {
        before->cleanup();
        removeChild(before);
    }
    removalToken_.reset();
    chooser_->audioEngine = engine;
    audioMix_ = engine && mix == HYAudioNoMix ? lastMixOf(*engine) : mix;
    if (const auto configuration = engine ? engine->configurationForMix(audioMix_) : nullptr) {
        mixView_ = make<HYAudioMixConfigurationViewController>(engine, configuration);
        addChild(mixView_, view());
        removalToken_ = NotificationCenter::shared().observe(
            this, HYAudioGraphMixWasRemovedNotification, engine.get(), [this](Notification&) {
                if (mixView_->mixConfiguration->mixID() == HYAudioNoMix)
                    showMix(chooser_->audioEngine.lock(), HYAudioNoMix);
            });
    }
    chooser_->updateAudioMixMenu();
}

void HYAudioMixConfigurationManagerViewController::audioMixChooserSelectedAudioMix(uint32_t mix) {
    const auto engine = chooser_->audioEngine.lock();
    if (!engine) return;
    showMix(engine, mix);
    QVariantMap last = UserDefaults::standard().value(lastMixKey).toMap();
    last[engine->contextIdentifier()] = qint64(mix);
    UserDefaults::standard().setValue(lastMixKey, last);
}

} // namespace vela
