#pragma once

#include <QSize>
#include <atomic>
#include <memory>

namespace vela {

// The memory that somebody's pictures take, or will take once they are drawn. A picture is charged for as long as it
// lives, and while the budget is exceeded none of those that are charged to it gets its pixels. Any thread.
class PictureBudget {
public:
    // While it lives, pictures that this thread describes are charged to `budget`. Scopes nest; the inner one counts.
    class Scope {
    public:
        explicit Scope(std::shared_ptr<PictureBudget> budget);
        ~Scope();
        Scope(const Scope&) = delete;

    private:
        std::shared_ptr<PictureBudget> outer_;
    };

    // Null outside of all scopes.
    static const std::shared_ptr<PictureBudget>& current();

    // The charge for a picture of that size. Free without a budget.
    class Charge {
    public:
        explicit Charge(QSize size, std::shared_ptr<PictureBudget> budget = current());
        ~Charge();
        Charge(const Charge&) = delete;
        bool isCovered() const { return !budget_ || !budget_->isExceeded(); }

    private:
        const std::shared_ptr<PictureBudget> budget_;
        const int64_t pixels_;
    };

    // Room for 64 such frames, and never less than a gigabyte.
    void setFrameSize(QSize size);
    bool isExceeded() const { return charged_ > limit_; }
    bool hasRoomFor(QSize size) const;

private:
    static constexpr int64_t leastPixels = 1 << 28;
    std::atomic<int64_t> charged_ = 0, limit_ = leastPixels;
};

} // namespace vela
