#pragma once

#include "app/base/shell/events/Troubles.h"

namespace vela {

// One thing that somebody has to do, again and again, such as the run of an output. What has failed is told until it
// succeeds, is tried again, or was set otherwise. Safe from the threads that Troubles is.
class Duty {
public:
    Duty(const Ref<Troubles>& record, const QString& subject) : record_(record), subject_(subject) {}

    // Takes the place of the reason before. With advice it calls for the user.
    void failed(const QString& reason, const QString& advice = {}) {
        record_->withdraw(subject_);
        record_->tell(subject_, {.text = reason,
                                 .weight = Trouble::Weight::Error,
                                 .advice = advice,
                                 .kind = advice.isEmpty() ? Trouble::Kind::Event : Trouble::Kind::CallsForUser});
    }
    // For each of the three.
    void reset() { record_->withdraw(subject_); }

private:
    const Ref<Troubles> record_;
    const QString subject_;
};

} // namespace vela
