#pragma once

namespace vela {

// How far a layer, an output or a show is on its way to the audience and back. Ordered; stored as the bare number.
enum class HYLiveState { Off = 0, Preview = 1, LiveStartup = 2, Live = 3, LiveShutdown = 4 };
inline bool isOnAir(HYLiveState state) {
    return state >= HYLiveState::LiveStartup;
}

} // namespace vela
