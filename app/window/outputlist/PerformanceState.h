#pragma once

#include "app/core/outputs/dispatch/HYOutputDispatcher.h"
#include "app/window/outputlist/OutputStatusViewController.h"

namespace vela {

// The dot for a dispatcher's `outputPerformanceState`.
inline StatusLine::State stateForPerformance(unsigned performance) {
    using enum StatusLine::State;
    if (performance == HYOutputDispatcher::Collecting) return None;
    if (performance == HYOutputDispatcher::Normal) return Available;
    return performance == HYOutputDispatcher::FarTooSlow ? Unavailable : PartiallyAvailable;
}

} // namespace vela
