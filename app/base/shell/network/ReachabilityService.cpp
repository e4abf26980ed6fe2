#include "app/base/shell/network/ReachabilityService.h"

#include "platform/threads/Log.h"

namespace vela {

DefaultReachabilityService& DefaultReachabilityService::instance() {
    static auto& service = *new DefaultReachabilityService;
    return service;
}

DefaultReachabilityService::DefaultReachabilityService(const Ref<Reachability>& monitor)
    : reachabilitySubject_(make<Subject<ReachabilityStatus>>(ReachabilityStatus())), reachability_(monitor) {
    const Queue queue(QStringLiteral("reachability.wificheck"));
    monitor->whenReachable = [queue, subject = reachabilitySubject_](Reachability& reachability) {
        queue.async([subject, monitor = refOf(&reachability)] {
            subject->value = ReachabilityStatus{true, monitor->isReachableViaWiFi()};
        });
    };
    monitor->whenUnreachable = [queue, subject = reachabilitySubject_](Reachability&) {
        queue.async([subject] { subject->value = ReachabilityStatus(); });
    };
    if (auto started = monitor->startNotifier(); !started)
        velaLog(LogGeneral, 1, started.error().localizedDescription());
}

DefaultReachabilityService::~DefaultReachabilityService() {
    reachability_->stopNotifier();
}

ValueStream<ReachabilityStatus> DefaultReachabilityService::reachability() {
    return reachabilitySubject_->stream();
}

} // namespace vela
