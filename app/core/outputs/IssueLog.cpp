#include "app/core/outputs/IssueLog.h"

namespace vela {

void IssueLog::add(HYLogEventLevel level, const QString& message, const QString& recoveryMessage,
                   const QString& subject) {
    queue_.async([self = refOf(this), level, message, recoveryMessage, subject] {
        const auto emitter = self->emitter_.lock();
        if (!emitter) return;
        const auto acknowledge = [weak = Weak<IssueLog>(self)] {
            if (const auto log = weak.lock()) log->clear();
        };
        const auto event = make<HYLogEvent>(message, emitter, level, recoveryMessage, acknowledge);
        const bool needsUser = !recoveryMessage.isEmpty();
        if (self->isSticky_ && !needsUser) return;
        self->isSticky_ = needsUser;
        self->subject_ = subject;
        self->latestIssue = event;
        self->needsUserIntervention = needsUser;
    });
}

void IssueLog::clear() {
    withdraw({});
}

void IssueLog::withdraw(const QString& subject) {
    queue_.async([self = refOf(this), subject] {
        if (!subject.isEmpty() && self->subject_ != subject) return;
        self->isSticky_ = false;
        self->subject_.clear();
        self->latestIssue = nullptr;
        self->needsUserIntervention = false;
    });
}

void IssueLog::unstick() {
    queue_.async([self = refOf(this)] { self->isSticky_ = false; });
}

void IssueLog::flush() const {
    queue_.sync([] {});
}

} // namespace vela
