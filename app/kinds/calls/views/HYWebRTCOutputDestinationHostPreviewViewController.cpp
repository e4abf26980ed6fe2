#include "app/kinds/calls/views/HYWebRTCOutputDestinationHostPreviewViewController.h"

#include "app/core/audio/players/NMAudioPlayer.h"
#include "app/kinds/calls/HYWebRTCOutputDestination.h"
#include "app/kinds/calls/views/CallRows.h"
#include "app/window/mixer/HYAudioControl.h"
#include "app/window/mixer/MixLevels.h"
#include "app/window/previews/HYRenderingEngineView.h"
#include "platform/ui/Button.h"

#include <QPainter>
#include <QVBoxLayout>

namespace vela {

namespace {

using HostPreview = HYWebRTCOutputDestinationHostPreviewViewController;

class PartnerPicture : public QWidget {
public:
    explicit PartnerPicture(const Ref<HYWebRTCOutputDestination>& output) : output_(output) {
        setMinimumSize(480, 270);
        setAttribute(Qt::WA_OpaquePaintEvent);
    }

private:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.fillRect(rect(), Qt::black);
        if (const PixelBufferRef picture = output_->partnerPicture) {
            painter.setRenderHint(QPainter::SmoothPixmapTransform);
            painter.drawImage(HYRenderingEngineView::viewport(picture->size(), size()), PixelBuffer::image(picture));
        }
    }

    const Ref<HYWebRTCOutputDestination> output_;
};

HYAudioMeterValues levelsOf(const NMAudioPlayer& player) {
    HYAudioMeterValues values;
    if (const auto levels = player.levelsWithScalingFactor(1); levels && !levels->empty())
        values.filteredPeak.heard = {levels->front(), levels->back()};
    return values;
}

} // namespace

HostPreview::HYWebRTCOutputDestinationHostPreviewViewController(const Ref<HYWebRTCOutputDestination>& output)
    : output_(output) {}

QWidget* HostPreview::loadView() {
    const Ref<NMAudioPlayer> player = output_->audioPlayer;
    HYAudioControl* meter = HYAudioControl::meter();
    meter->setLevelSource([player] { return levelsOf(*player); });
    addAction("toggleMute:", [player](const ActionSender&) { player->toggleMute(); });

    Form form(this);
    form.bindTo(player);
    FormRow& voice = form.row("Partner:", meterWell(meter)).addButton("Mute", "toggleMute:");
    voice.follow("isMuted", [button = voice.control<QAbstractButton>()](const QVariant& isMuted) {
        button->setText(isMuted.toBool() ? "Unmute" : "Mute");
    });
    form.child(makeMonitor());
    form.bindTo(output_->settings());
    addCallFigures(form);
    addCallStatus(form);

    auto* view = new QWidget;
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(picture_ = new PartnerPicture(output_), 1);
    column->addWidget(form.view());
    return view;
}

Ref<ViewController> HostPreview::makeMonitor() {
    const Ref<NMAudioPlayer> player = output_->audioPlayer;
    const auto monitor = make<HYPreviewAudioViewController>(refOf(this));
    monitor->setPlayer({.setDevice = [player](const QString& uid) { player->setPlayoutDeviceID(uid); },
                        .setMuted = [player](bool isMuted) { player->setIsMuted(isMuted); },
                        .setVolume = [player](float volume) { player->setVolume(volume); }});
    monitor->setIsAudioMeteringAllowed(false);
    return monitor;
}

void HostPreview::viewWillAppear() {
    output_->audioPlayer->isAudioMeteringActive = true;
    pictureTimer_ = Timer(Queue::main(), Seconds(1.0 / 30), [weak = weakOf(this)] {
        if (const auto self = weak.lock(); self && self->isViewLoaded()) self->picture_->update();
    });
}

void HostPreview::viewDidDisappear() {
    output_->audioPlayer->isAudioMeteringActive = false;
    pictureTimer_.cancel();
}

bool HostPreview::isMuted() const {
    return output_->audioPlayer->isMuted;
}

void HostPreview::setMuted(bool isMuted) {
    output_->audioPlayer->setIsMuted(isMuted);
}

QString HostPreview::audioDeviceUID() const {
    return output_->callSettings()->audioDeviceUID;
}

void HostPreview::setAudioDeviceUID(const QString& uid) {
    output_->callSettings()->audioDeviceUID = uid;
}

float HostPreview::audioDeviceVolume() const {
    return float(output_->callSettings()->audioDeviceVolume());
}

void HostPreview::setAudioDeviceVolume(float volume) {
    output_->callSettings()->audioDeviceVolume = double(volume);
}

} // namespace vela
