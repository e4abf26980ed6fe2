#include "players/HYPlayerTap.h"

#include "threads/Log.h"
#include "threads/Queue.h"

namespace vela {

Ref<HYPlayerTap> HYPlayerTap::create(TappablePlayer& player) {
    if (!player.hasAudioTrack()) return nullptr;
    const auto tap = make<HYPlayerTap>();
    if (player.setAudioTap(tap)) return tap;
    velaLog(LogAudio, 1, QStringLiteral("The player's sound can't be tapped"));
    return nullptr;
}

void HYPlayerTap::setDelegate(const Ref<HYPlayerTapDelegate>& delegate) {
    delegate_.publish(std::make_unique<Weak<HYPlayerTapDelegate>>(delegate));
}

Ref<HYPlayerTapDelegate> HYPlayerTap::delegate() const {
    return delegate_.read()->lock();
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
    const auto current = delegate_.read();
    if (const auto delegate = current->lock()) delegate->playerTapProcess(buffers, itemAudioFormat_, frames);
}

void HYPlayerTap::tapFinalize() {
    isPrepared_ = false;
    Queue::main().async([self = refOf(this)] {
        if (const auto delegate = self->delegate()) delegate->playerTapDidFinalize(self);
    });
}

} // namespace vela
