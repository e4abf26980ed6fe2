#include "libs/social/facebook/NMFacebookPollingFeed.h"

namespace vela {

void NMFacebookPollingFeed::setActivity(Activity activity) {
    if (activity_.exchange(activity) == activity) return;
    activityTimer_.cancel();
    if (activity == Activity::inactive) return;
    const Seconds period(activity == Activity::live ? 10 : 30);
    activityTimer_ = Timer(Queue::global(Queue::Quality::Background), period, [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->poll();
    });
    poll();
}

void NMFacebookPollingFeed::poll() {
    std::lock_guard lock(mutex_);
    request_.reset();
    request_ = subscribe();
}

} // namespace vela
