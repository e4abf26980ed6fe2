#include "app/core/outputs/HYOutputDestinationContext.h"

#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowMetadata.h"
#include "app/core/show/Show.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

void HYOutputDestinationContext::setup() {
    const auto show = document();
    if (!show) return;
    auto& center = NotificationCenter::shared();
    sizeToken_ = center.observe(this, HYDocumentVideoSizeDidChangeNotification, show.get(), [this](Notification&) {
        NotificationCenter::shared().post(HYOutputDestinationContextDidChangeNotification, this,
                                          {{"videoSize", videoSize()}});
    });
}

QString HYOutputDestinationContext::name() const {
    const auto show = document();
    return show ? show->displayName() : QString();
}

QString HYOutputDestinationContext::showTitle() const {
    const auto show = document();
    return show ? show->showController->showMetadata->displayShowTitle() : QString();
}

QString HYOutputDestinationContext::showAlbum() const {
    const auto show = document();
    return show ? show->showController->showMetadata->album() : QString();
}

QSize HYOutputDestinationContext::videoSize() const {
    const auto show = document();
    return show ? show->videoSize() : QSize(0, 0);
}

MediaTime HYOutputDestinationContext::frameRate() const {
    const auto show = document();
    return show ? show->frameRate() : MediaTime::zero();
}

Ref<HYAudioGraph> HYOutputDestinationContext::audioEngine() const {
    const auto show = document();
    return show ? show->audioMixer : nullptr;
}

Ref<HYUndoManager> HYOutputDestinationContext::undoManager() const {
    const auto show = document();
    return show ? show->undoManager() : nullptr;
}

Ref<HYSource> HYOutputDestinationContext::sourceForIdentifier(const QString& identifier) const {
    const auto show = document();
    return show && show->sourceRepository ? show->sourceRepository->sourceForIdentifier(identifier) : nullptr;
}

} // namespace vela
