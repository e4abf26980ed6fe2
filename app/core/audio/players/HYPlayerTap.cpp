#include "app/core/audio/players/HYPlayerTap.h"

#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"

namespace vela {

Ref<HYPlayerTap> HYPlayerTap::create(TappablePlayer& player) {
    if (!player.hasAudioTrack()) return nullptr;
    const auto tap = make<HYPlayerTap>();
    if (player.setAudioTap(tap)) return tap;
    velaLog(LogAudio, 1, QStringLiteral("The player's sound can't be tapped"));
    return nullptr;
}

void HYPlayerTap::setup() {
    referenceIsLeft_.emplace(Queue::main(), [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->dropLeftReference();
    });
}

void HYPlayerTap::setDelegate(const Ref<HYPlayerTapDelegate>& delegate) {
    link_.publish(std::make_unique<Link>(delegate));
}

Ref<HYPlayerTapDelegate> HYPlayerTap::delegate() const {
    return link_.read()->delegate.lock();
}

void HYPlayerTap::tapPrepare(uint32_t, const AudioStreamDescription& format) {
    itemAudioFormat_ = format;
    isPrepared_ = true;
    Queue::main().async([self = refOf(this), format] {
        if (const auto delegate = self->delegate()) delegate->playerTapDidPrepare(self, format);
    });
}

void HYPlayerTap::tapProcess(const AudioBufferList& buffers, uint32_t frames) {
    if (!isPrepared_) return;
    const auto link = link_.read();
    auto* delegate = link->left.exchange(nullptr);
    if (!delegate) {
        delegate = &link->places[link->next];
        *delegate = link->delegate.lock();
        if (!*delegate) return;
        link->next ^= 1;
    }
    (*delegate)->playerTapProcess(buffers, itemAudioFormat_, frames);
    link->left = delegate;
    referenceIsLeft_->send();
}

void HYPlayerTap::dropLeftReference() {
    Ref<HYPlayerTapDelegate> last; // goes after `link`, as it may set another delegate when it is freed
    const auto link = link_.read();
    if (auto* left = link->left.exchange(nullptr)) last = std::move(*left);
}

void HYPlayerTap::tapFinalize() {
    isPrepared_ = false;
    Queue::main().async([self = refOf(this)] {
        if (const auto delegate = self->delegate()) delegate->playerTapDidFinalize(self);
    });
}

} // namespace vela
