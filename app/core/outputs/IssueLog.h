#pragma once

#include "app/base/shell/events/HYLogEvent.h"
#include "platform/object/Property.h"
#include "platform/threads/Queue.h"

namespace vela {

// What an output has to tell the operator. Called from any thread; entries are made, and the properties change, on a
// queue of its own, in the order of the calls.
class IssueLog : public Object {
public:
    explicit IssueLog(const Weak<HYLogEventEmitter>& emitter) : emitter_(emitter) {}

    Property<Ref<HYLogEvent>> latestIssue{this, "latestIssue"};
    Property<bool> needsUserIntervention{this, "needsUserIntervention"};

    // An entry with a recovery message needs the user, and stays the latest issue until it is acknowledged or another
    // one like it comes. The subject names a trouble that may end by itself, for `withdraw`.
    void add(HYLogEventLevel level, const QString& message, const QString& recoveryMessage = {},
             const QString& subject = {});
    void clear();
    // Clears the latest issue if it has that subject: the trouble has ended.
    void withdraw(const QString& subject);
    // The issue stays, but the next entry replaces it.
    void unstick();
    // Returns when all that was called before is done.
    void flush() const;

private:
    const Weak<HYLogEventEmitter> emitter_;
    const Queue queue_{QStringLiteral("issueQueue")};
    // The queue's.
    bool isSticky_ = false;
    QString subject_; // of the latest issue
};

} // namespace vela
