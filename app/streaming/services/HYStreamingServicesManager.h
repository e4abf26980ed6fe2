#pragma once

#include "streaming/services/HYStreamingService.h"

namespace vela {

// Turns the user's accounts into streaming services. Any thread, since shows are read on any.
class HYStreamingServicesManager {
public:
    using Services = QList<Ref<HYStreamingService>>;
    using MakeService = std::function<Ref<HYStreamingService>(const std::optional<StreamingAccount>&)>;

    static HYStreamingServicesManager& shared();

    // Before the program starts. False when the provider has its kind already.
    bool addKind(int provider, MakeService make);
    // Whoever keeps the accounts tells of them here, in the user's order, before announcing a change.
    void setAccounts(const QList<StreamingAccount>& accounts);
    QList<StreamingAccount> accounts() const;

    // New objects: the custom server, then one for each account that can be streamed to.
    Services fetchNewAvailableStreamingServices() const;
    // The same list, with the given objects wherever there is one; they are not touched. New ones get the custom
    // server's delegate. A list that doesn't begin with the custom server comes back as it is.
    Services updateStreamingServicesFromGiven(const Services& given) const;
    // One without an account for each platform that has no active one.
    Services unAvailableStreamingServiceTypes() const;

private:
    QMap<int, MakeService> kinds_;
    mutable std::mutex mutex_; // guards the next
    QList<StreamingAccount> accounts_;
};

// In the service's own file.
template <class Service> bool addStreamingServiceKind(int provider) {
    return HYStreamingServicesManager::shared().addKind(
        provider, [](const std::optional<StreamingAccount>& account) { return make<Service>(account); });
}

} // namespace vela
