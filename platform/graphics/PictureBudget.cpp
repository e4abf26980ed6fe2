#include "platform/graphics/PictureBudget.h"

#include <algorithm>
#include <utility>

namespace vela {

static thread_local std::shared_ptr<PictureBudget> current;

// Capped far above all limits, so that no sum overflows.
static int64_t pixelsOf(QSize size) {
    return size.isEmpty() ? 0 : std::min(int64_t(size.width()) * size.height(), int64_t(1) << 40);
}

PictureBudget::Scope::Scope(std::shared_ptr<PictureBudget> budget)
    : outer_(std::exchange(current, std::move(budget))) {}

PictureBudget::Scope::~Scope() {
    current = std::move(outer_);
}

PictureBudget::Charge::Charge(QSize size) : budget_(current), pixels_(pixelsOf(size)) {
    if (budget_) budget_->charged_ += pixels_;
}

PictureBudget::Charge::~Charge() {
    if (budget_) budget_->charged_ -= pixels_;
}

void PictureBudget::setFrameSize(QSize size) {
    limit_ = std::max(leastPixels, 64 * pixelsOf(size));
}

} // namespace vela
