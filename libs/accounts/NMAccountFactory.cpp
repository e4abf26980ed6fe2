#include "libs/accounts/NMAccountFactory.h"

#include "libs/accounts/NMAccountLog.h"
#include "libs/accounts/NMAccountManager.h"

namespace vela {

NMAccountFactory& NMAccountFactory::shared() {
    static auto& factory = *new NMAccountFactory;
    return factory;
}

void NMAccountFactory::initializeAvailableAccountTypesFrom(const QList<NMWebServiceClientCredentials>& credentials) {
    for (const auto& record : credentials)
        if (record.serviceProviderClassType.make)
            types_.insert(record.serviceProviderClassTypeIdentifier(), record.serviceProviderClassType);
}

QList<Ref<NMAccount>> NMAccountFactory::availableAccounts() {
    if (!placeholders_) {
        placeholders_.emplace();
        for (const AccountClass& type : std::as_const(types_)) placeholders_->append(type.make(QUuid::createUuid()));
    }
    return *placeholders_;
}

Ref<NMAccount> NMAccountFactory::createAccountFor(const QUuid& uuid, const std::optional<QVariantMap>& dictionary,
                                                  const AccountClass& accountType) const {
    const auto account = accountType.make(uuid.isNull() ? QUuid::createUuid() : uuid);
    if (dictionary)
        account->configure(*dictionary);
    else
        account->setDelegate(&NMAccountManager::shared());
    NMAccountLog::log("New account created");
    return account;
}

Ref<NMAccount> NMAccountFactory::createAccountFor(const QUuid& uuid, const std::optional<QVariantMap>& dictionary,
                                                  NMWebServiceProvider serviceProvider) const {
    for (const auto& record : NMAccountManager::shared().webServiceClientCredentials()) {
        if (record.serviceProvider != serviceProvider) continue;
        const auto type = types_.constFind(record.serviceProviderClassTypeIdentifier());
        return type == types_.cend() ? nullptr : createAccountFor(uuid, dictionary, *type);
    }
    return nullptr;
}

} // namespace vela
