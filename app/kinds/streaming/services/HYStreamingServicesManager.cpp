#include "app/kinds/streaming/services/HYStreamingServicesManager.h"

#include "app/kinds/streaming/services/HYCustomStreamingService.h"
#include "libs/accounts/NMAccountManager.h"

namespace vela {

HYStreamingServicesManager& HYStreamingServicesManager::shared() {
    static auto* manager = new HYStreamingServicesManager;
    return *manager;
}

bool HYStreamingServicesManager::addKind(NMWebServiceProvider provider, MakeService make) {
    if (kinds_.contains(provider)) return false;
    kinds_.insert(provider, std::move(make));
    return true;
}

auto HYStreamingServicesManager::fetchNewAvailableStreamingServices() const -> Services {
    return updateStreamingServicesFromGiven({make<HYCustomStreamingService>()});
}

auto HYStreamingServicesManager::updateStreamingServicesFromGiven(const Services& given) const -> Services {
    const auto custom = std::dynamic_pointer_cast<HYCustomStreamingService>(given.value(0));
    if (!custom) return given;
    Services services{custom};
    for (const auto& account : NMAccountManager::shared().accounts()) {
        const auto known = std::ranges::find_if(given, [&](const auto& service) {
            return service->account && service->account->uuid() == account->uuid();
        });
        if (known != given.end()) {
            services.append(*known);
        } else if (const auto makeService = kinds_.value(account->serviceType())) {
            services.append(makeService(account));
            services.last()->setDelegate(custom->streamRTMPSettings().get());
        }
    }
    return services;
}

auto HYStreamingServicesManager::unAvailableStreamingServiceTypes() const -> Services {
    Services placeholders;
    for (const auto& [provider, makeService] : kinds_.asKeyValueRange())
        if (!NMAccountManager::shared().activeAccountsFor(provider)) placeholders.append(makeService(nullptr));
    return placeholders;
}

} // namespace vela
