#include "platform/vendors/decklink/DeckLinkDriver.h"

#include "platform/capture/SharedBackEnd.h"
#include "platform/vendors/decklink/DeckLinkDevice.h"
#include "platform/vendors/decklink/gstreamer/GStreamerDeckLink.h"

namespace vela {

namespace {

const Result<std::shared_ptr<DeckLinkDriver>>& installed() {
    static const auto& driver = *new Result<std::shared_ptr<DeckLinkDriver>>(GStreamerDeckLink::load());
    return driver;
}

} // namespace

std::shared_ptr<DeckLinkDriver> DeckLinkDriver::shared() {
    return SharedBackEnd<DeckLinkDriver>::get([] { return installed().valueOr(nullptr); });
}

QString DeckLinkDriver::unavailableReason() {
    return shared() ? QString() : installed().error().localizedDescription();
}

void DeckLinkDriver::setShared(std::shared_ptr<DeckLinkDriver> driver) {
    SharedBackEnd<DeckLinkDriver>::set(std::move(driver));
}

QList<Ref<DeckLinkDevice>> DeckLinkDriver::devices() {
    QList<Ref<DeckLinkDevice>> found;
    std::lock_guard lock(devicesMutex_);
    auto before = std::exchange(devices_, {});
    for (const DeckLinkCard& card : cards()) {
        const std::pair key(card.persistantID, card.topologicalID);
        const auto known = before[key].lock();
        found.append(known ? known : make<DeckLinkDevice>(shared_from_this(), card));
        devices_[key] = found.last();
    }
    return found;
}

Error deckLinkError(const QString& description) {
    return Error::describing(QStringLiteral("com.nemba.decklink"), -1, description);
}

} // namespace vela
