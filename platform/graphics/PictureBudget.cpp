#include "platform/graphics/PictureBudget.h"

#include <algorithm>
#include <utility>

namespace vela {

static thread_local std::shared_ptr<PictureBudget> currentBudget;

// Capped far above all limits, so that no sum overflows.
static int64_t pixelsOf(QSize size) {
    return size.isEmpty() ? 0 : std::min(int64_t(size.width()) * size.height(), int64_t(1) << 40);
}

PictureBudget::Scope::Scope(std::shared_ptr<PictureBudget> budget)
    : outer_(std::exchange(currentBudget, std::move(budget))) {}

PictureBudget::Scope::~Scope() {
    currentBudget = std::move(outer_);
}

const std::shared_ptr<PictureBudget>& PictureBudget::current() {
    return currentBudget;
}

PictureBudget::Charge::Charge(QSize size, std::shared_ptr<PictureBudget> budget)
    : budget_(std::move(budget)), pixels_(pixelsOf(size)) {
    if (budget_) budget_->charged_ += pixels_;
}

PictureBudget::Charge::~Charge() {
    if (budget_) budget_->charged_ -= pixels_;
}

void PictureBudget::setFrameSize(QSize size) {
    limit_ = std::max(leastPixels, 64 * pixelsOf(size));
}

bool PictureBudget::hasRoomFor(QSize size) const {
    return charged_ + pixelsOf(size) <= limit_;
}

} // namespace vela
