#include "platform/graphics/DrawingCost.h"

#include <utility>

namespace vela {

static thread_local std::shared_ptr<DrawingCost> currentCost;

DrawingCost::Scope::Scope(std::shared_ptr<DrawingCost> cost) : outer_(std::exchange(currentCost, std::move(cost))) {}

DrawingCost::Scope::~Scope() {
    currentCost = std::move(outer_);
}

const std::shared_ptr<DrawingCost>& DrawingCost::current() {
    return currentCost;
}

} // namespace vela
