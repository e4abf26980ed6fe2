#pragma once

#include "libs/social/NMUserAccount.h"
#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

namespace vela {

// Asks the Graph API about one object again and again. Only the latest request can deliver, on the `answerQueue`; one
// that fails is passed over in silence. Releasing the feed ends it all.
class NMFacebookPollingFeed : public Object {
public:
    // Not at all, every 30 seconds, every 10.
    enum class Activity { inactive, preview, live };

    const NMFacebookUserAccount account;

    Activity activity() const { return activity_; }
    // A change to `preview` or `live` asks at once. After one to `inactive` a request on its way still delivers. From
    // one thread at a time.
    void setActivity(Activity activity);

protected:
    explicit NMFacebookPollingFeed(NMFacebookUserAccount account) : account(std::move(account)) {}
    // Makes one request.
    virtual Token subscribe() = 0;

private:
    void poll();

    std::atomic<Activity> activity_ = Activity::inactive;
    Timer activityTimer_;
    std::mutex mutex_; // guards the next
    Token request_;
};

} // namespace vela
