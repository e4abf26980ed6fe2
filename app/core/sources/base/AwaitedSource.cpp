#include "app/core/sources/base/AwaitedSource.h"

#include "app/core/rendering/NMVideoFrame.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/sources/HYSource.h"
#include "platform/threads/Queue.h"

#include <QPainter>

namespace vela {

AwaitedSource::AwaitedSource(Ref<RenderedSource> source) : source_(std::move(source)) {
    const auto* whole = dynamic_cast<const HYSource*>(source_.get());
    const bool worksForProgram = whole && whole->renderingTarget() == HYRenderingTargetProgram;
    auto* onDemand = dynamic_cast<FirstPictureOnDemand*>(source_.get());
    if (onDemand && (!worksForProgram || onDemand->holdsFirstPicture())) held_ = onDemand;
    if (held_) held_->holdFirstPicture(true);
    source_->activateForRenderingTarget(HYRenderingTargetProgram);
}

AwaitedSource::~AwaitedSource() {
    if (held_) held_->holdFirstPicture(false);
    source_->deactivateForRenderingTarget(HYRenderingTargetProgram);
}

bool AwaitedSource::isReady() const {
    const auto* whole = dynamic_cast<const HYSource*>(source_.get());
    if (hasGivenUp_) return !whole || whole->videoFrame();
    if (auto* onDemand = dynamic_cast<FirstPictureOnDemand*>(source_.get())) {
        const bool isOnAir = !held_ && whole && whole->videoFrame(); // its next pictures may always be on their way
        return isOnAir || onDemand->bringFirstPicture();
    }
    return !whole || !whole->show() || !whole->hasVideo() || whole->videoFrame(); // "None" is in no show
}

bool AwaitedSource::drawsWith(const AwaitedSource& other) const {
    const auto* whole = dynamic_cast<const HYSource*>(source_.get());
    return whole && whole->isUsingSource(dynamic_cast<const HYSource*>(other.source_.get()));
}

bool AwaitedSource::isOneOf(const HYProtocolRenderer& renderer) const {
    return !renderer.inputKeysUsingSource(source_.get()).isEmpty();
}

void AwaitedSource::playAgainIfOver() const {
    auto* onDemand = dynamic_cast<FirstPictureOnDemand*>(source_.get());
    if (onDemand && !held_) onDemand->playAgainIfOver(); // else it is about to begin
}

// A card with the source's name: what is on air must not be taken for a fault of the program.
static VideoFrameRef placeholder(const QString& name) {
    QImage picture(1280, 720, QImage::Format_RGB32);
    picture.fill(QColor(31, 36, 48));
    QPainter painter(&picture);
    QFont font = painter.font();
    font.setPixelSize(56);
    painter.setFont(font);
    painter.setPen(QColor(154, 164, 184));
    painter.drawText(picture.rect().adjusted(80, 80, -80, -80), Qt::AlignCenter | Qt::TextWordWrap, name);
    return std::make_shared<NMNSImageFrame>(picture);
}

// It is painted elsewhere: that can take a busy machine half a second.
void AwaitedSource::giveUp() {
    if (hasGivenUp_ || isReady()) return;
    hasGivenUp_ = true;
    const auto whole = std::dynamic_pointer_cast<HYSource>(source_);
    if (!whole) return;
    Queue::global(Queue::Quality::UserInteractive).async([whole] {
        const VideoFrameRef card = placeholder(whole->name());
        if (!whole->videoFrame()) whole->scheduleVideoFrame(card);
    });
}

} // namespace vela
