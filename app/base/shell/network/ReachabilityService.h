#pragma once

#include "app/base/shell/network/Reachability.h"
#include "platform/threads/ValueStream.h"

namespace vela {

struct ReachabilityStatus {
    bool isReachable = false;
    bool viaWiFi = false;

    friend bool operator==(const ReachabilityStatus&, const ReachabilityStatus&) = default;
};

class ReachabilityService {
public:
    virtual ~ReachabilityService() = default;
    // The present status at once, then each change.
    virtual ValueStream<ReachabilityStatus> reachability() = 0;
};

// Tells whether any way leads out of this machine.
class DefaultReachabilityService : public ReachabilityService {
public:
    // Made by the first call. When the system gives no news of the network, it stays unreachable.
    static DefaultReachabilityService& instance();

    explicit DefaultReachabilityService(const Ref<Reachability>& monitor = make<Reachability>());
    ~DefaultReachabilityService() override;
    ValueStream<ReachabilityStatus> reachability() override;

private:
    const Ref<Subject<ReachabilityStatus>> reachabilitySubject_;
    const Ref<Reachability> reachability_;
};

// Keeps a request going that fails for want of a network: it gives the fallback value at once, and asks again whenever
// the network comes back. After an error of another kind it gives the fallback value and ends.
template <typename T>
ValueStream<T> retryOnBecomesReachable(const ValueStream<T>& request, std::function<T(const Error&)> fallback,
                                       ReachabilityService& reachabilityService) {
    auto isOfNetwork = [](const Error& error) { return error.domain() == UrlErrorDomain; };
    return request
        .catchError([=, &reachabilityService](const Error& error) {
            if (!isOfNetwork(error)) return ValueStream<T>::just(fallback(error));
            return reachabilityService.reachability()
                .skip(1)
                .filter([](const ReachabilityStatus& status) { return status.isReachable; })
                .flatMap([error](const ReachabilityStatus&) { return ValueStream<T>::fail(error); })
                .startWith(fallback(error));
        })
        .retryIf(isOfNetwork);
}

} // namespace vela
