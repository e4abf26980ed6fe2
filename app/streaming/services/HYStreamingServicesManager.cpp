/*
 * Combines the list of accounts with a table of factories, one for each provider number, into
 * lists of streaming services. The accounts are replaced and copied under a mutex, and the lists
 * are built from such a copy, so the lock is not held while a factory runs. The factory table has
 * no lock of its own, so it has to be full before other threads read it.
 */
#include "streaming/services/HYStreamingServicesManager.h"

#include "streaming/services/HYCustomStreamingService.h"

namespace vela {

HYStreamingServicesManager& HYStreamingServicesManager::shared() {
    // Made at the first call, so kinds added during static initialisation find it ready. It is not
    // deleted, so it outlives static destructors.
    static auto* manager = new HYStreamingServicesManager;
    return *manager;
}

bool HYStreamingServicesManager::addKind(int provider, MakeService make) {
    if (kinds_.contains(provider)) return false;
    kinds_.insert(provider, std::move(make));
    return true;
}

void HYStreamingServicesManager::setAccounts(const QList<StreamingAccount>& accounts) {
    std::lock_guard lock(mutex_);
    accounts_ = accounts;
}

QList<StreamingAccount> HYStreamingServicesManager::accounts() const {
    std::lock_guard lock(mutex_);
    return accounts_;
}

auto HYStreamingServicesManager::fetchNewAvailableStreamingServices() const -> Services {
    return updateStreamingServicesFromGiven({make<HYCustomStreamingService>()});
}

auto HYStreamingServicesManager::updateStreamingServicesFromGiven(const Services& given) const -> Services {
    // value(0) is null for an empty list, which therefore comes back unchanged too.
    const auto custom = std::dynamic_pointer_cast<HYCustomStreamingService>(given.value(0));
    if (!custom) return given;
    Services services{custom};
    for (const StreamingAccount& account : accounts()) {
        const auto known = std::ranges::find_if(given, [&](const auto& service) {
            return service->account && service->account->uuidString == account.uuidString;
        });
        // An account that is neither known nor of a provider with a factory is left out.
        if (known != given.end()) {
            services.append(*known);
        } else if (const auto makeService = kinds_.value(account.provider)) {
            services.append(makeService(account));
            services.last()->setDelegate(custom->delegate());
        }
    }
    return services;
}

auto HYStreamingServicesManager::unAvailableStreamingServiceTypes() const -> Services {
    const auto all = accounts();
    Services placeholders;
    for (auto kind = kinds_.begin(); kind != kinds_.end(); ++kind)
        if (std::ranges::none_of(all, [&](const auto& each) { return each.provider == kind.key() && each.isActive; }))
            placeholders.append(kind.value()(std::nullopt));
    return placeholders;
}

} // namespace vela
