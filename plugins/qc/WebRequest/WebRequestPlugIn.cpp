#include "platform/composition/PlugIn.h"
#include "platform/composition/WorkerResult.h"
#include "plugins/qc/calls/WebCall.h"

namespace vela {

// Calls web addresses, one after the other: how compositions steer the show and other systems. Nothing happens
// unless whoever renders allows it.
class WebRequestPlugIn : public Patch {
public:
    WebRequestPlugIn() : Patch(TimeMode::Idle) {}

private:
    Input<QString> addresses{
        this, "addresses", "", {.help = "One a line; lines that begin with / are for velaCast, with # passed over"}};
    Input<bool> send{this, "send", false, {.help = "Signal"}};
    Output<int> status{this, "status", {.help = "Of the last answer; 0 when there was none"}};
    Output<bool> done{this, "done", {.help = "Signal: all were answered"}};

    bool execute(const Execution&) override {
        if (send.changed() && send && OutsideCalls::areAllowed())
            call(addressesIn(addresses), 0, result_->begin(), result_);
        if (const auto answer = result_->collect(done)) status = answer->valueOr(0);
        return true;
    }

    using Shared = std::shared_ptr<WorkerResult<int>>;

    // The next of the addresses, whatever became of the one before.
    static void call(const QStringList& addresses, int last, int request, const Shared& result) {
        if (addresses.isEmpty()) return result->finish(request, last);
        sendRequest(callOf(addresses.first()), Queue::global(),
                    [rest = addresses.mid(1), request, result](const Result<HttpAnswer>& answer) {
                        call(rest, answer ? answer->status : 0, request, result);
                    });
    }

    const Shared result_ = std::make_shared<WorkerResult<int>>();
};

VELA_PLUGIN(WebRequestPlugIn, {"WebRequest", "Calls web addresses", {}, {}, {PatchReach::Calls, "addresses"}})

} // namespace vela
