#include "app/kinds/devices/decklink/KeyFillPairing.h"

namespace vela {

std::optional<KeyFillPairing::Pair> KeyFillPairing::add(Input input, const MediaTime& time,
                                                        const PixelBufferRef& picture) {
    constexpr size_t most = 3, keptOfMore = 2;
    auto& own = stores_[input];
    own[time] = picture;
    if (own.size() > most) own.erase(own.begin(), std::prev(own.end(), keptOfMore));
    if (!stores_[Key].contains(time) || !stores_[Fill].contains(time)) return std::nullopt;

    const Pair pair{stores_[Key][time], stores_[Fill][time]};
    for (auto& store : stores_) store.erase(store.begin(), store.upper_bound(time));
    return pair;
}

} // namespace vela
