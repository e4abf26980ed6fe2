#pragma once

#include "app/kinds/streaming/services/HYStreamingService.h"
#include "libs/accounts/NMWebServiceProvider.h"

namespace vela {

// Turns the user's accounts into streaming services. Any thread, since shows are read on any.
class HYStreamingServicesManager {
public:
    using Services = QList<Ref<HYStreamingService>>;
    using MakeService = std::function<Ref<HYStreamingService>(const Ref<NMAccount>&)>;

    static HYStreamingServicesManager& shared();

    // Before the program starts. False when the provider has its kind already.
    bool addKind(NMWebServiceProvider provider, MakeService make);

    // New objects: the custom server, then one for each account that can be streamed to.
    Services fetchNewAvailableStreamingServices() const;
    // A fresh list, with the given objects wherever there is one; they are not touched. New ones get the custom
    // server's context. A list that doesn't begin with the custom server comes back as it is.
    Services updateStreamingServicesFromGiven(const Services& given) const;
    // A service without an account for each platform that nobody is signed in to.
    Services unAvailableStreamingServiceTypes() const;

private:
    QMap<NMWebServiceProvider, MakeService> kinds_;
};

// In the service's own file. A placeholder is made with a null account.
template <class Service> bool addStreamingServiceKind(NMWebServiceProvider provider) {
    return HYStreamingServicesManager::shared().addKind(
        provider, [](const Ref<NMAccount>& account) { return make<Service>(account); });
}

} // namespace vela
