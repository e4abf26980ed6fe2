#include "app/core/rendering/compositions/AccountInputs.h"

#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/core/rendering/templates/CompositionReach.h"
#include "app/core/rendering/templates/HYCompositionTemplate.h"
#include "libs/accounts/protocols/ServiceAccount.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"

namespace vela::AccountInputs {

namespace {

const QString uuidKey = QStringLiteral("accountUUID"), typeKey = QStringLiteral("accountType"),
              userNameKey = QStringLiteral("accountUsername");

struct Offer {
    std::mutex mutex; // nobody is called with it held
    QList<OfferedAccount> accounts;
};

Offer& state() {
    static auto* shared = new Offer;
    return *shared;
}

QList<OfferedAccount> offered() {
    std::lock_guard lock(state().mutex);
    return state().accounts;
}

// The offered account of that UUID; its account is null when there is none. So for the next.
OfferedAccount withUUID(const QVariant& uuid) {
    const QList<OfferedAccount> all = offered();
    for (const OfferedAccount& each : all)
        if (each.account->uuidString().compare(uuid.toString(), Qt::CaseInsensitive) == 0) return each;
    return {};
}

OfferedAccount storedAs(const QVariantMap& entry) {
    if (const OfferedAccount found = withUUID(entry[uuidKey]); found.account) return found;
    const QList<OfferedAccount> all = offered();
    for (const OfferedAccount& each : all)
        if (entry[typeKey] == each.serviceName && entry[userNameKey] == each.userName) return each;
    return {};
}

// What came with a show may be a stranger's. It gets the account that was chosen for it, once the user has allowed
// that.
bool mayBeGivenAccounts(const HYProtocolRenderer& renderer) {
    const auto& kind = renderer.compositionTemplate();
    return !kind || !kind->isFromDocument;
}

std::optional<QString> allowedNames(const HYProtocolRenderer& renderer, const QString& inputKey) {
    return stringValue(renderer.attributes().value(HYCompositionParameterPrefixAccounts + inputKey));
}

bool isHeldBack(const HYProtocolRenderer& renderer, const OfferedAccount& named) {
    const auto& kind = renderer.compositionTemplate();
    return named.account && kind && !mayUseAccounts(*kind);
}

// Whose data the composition gets.
OfferedAccount chosenFor(const HYProtocolRenderer& renderer, const QString& inputKey) {
    const OfferedAccount named = withUUID(renderer.valueForInputKey(inputKey));
    return isHeldBack(renderer, named) ? OfferedAccount() : named;
}

void give(HYProtocolRenderer& renderer, const Ref<ServiceAccount>& account, const QString& inputKey) {
    renderer.setInput({.value = account->uuidString()}, inputKey);
}

void restoreAccountWithFirstAvailable(HYProtocolRenderer& renderer, const QString& inputKey) {
    const auto fitting = offeredFor(renderer, inputKey);
    if (!fitting.isEmpty() && mayBeGivenAccounts(renderer)) give(renderer, fitting.first().account, inputKey);
}

} // namespace

void offer(const QList<OfferedAccount>& accounts) {
    std::unique_lock lock(state().mutex);
    const auto before = std::exchange(state().accounts, accounts); // freed outside the lock
    lock.unlock();
    NotificationCenter::shared().post(didChangeNotification);
}

QList<OfferedAccount> offeredFor(const HYProtocolRenderer& renderer, const QString& inputKey) {
    QList<OfferedAccount> fitting = offered();
    if (const auto names = allowedNames(renderer, inputKey))
        fitting.removeIf([&](const OfferedAccount& each) { return !names->contains(each.serviceName); });
    return fitting;
}

static bool hasOtherData(const HYProtocolRenderer& renderer, const QString& inputKey, const OfferedAccount& named) {
    const QString dataKey = inputKey + HYProtocolSuffixData;
    return renderer.inputKeys().contains(dataKey) && renderer.valueForInputKey(dataKey).toMap() != named.data;
}

bool hasNewData(const HYProtocolRenderer& renderer, const QString& inputKey) {
    return hasOtherData(renderer, inputKey, chosenFor(renderer, inputKey));
}

void updateAccountData(HYProtocolRenderer& renderer, const QString& inputKey) {
    const OfferedAccount named = chosenFor(renderer, inputKey);
    if (hasOtherData(renderer, inputKey, named))
        renderer.feedValue(named.account ? QVariant(named.data) : QVariant(), inputKey + HYProtocolSuffixData);
}

bool areHeldBack(const HYProtocolRenderer& renderer) {
    return std::ranges::any_of(renderer.ports().accountInputKeys, [&](const QString& key) {
        return isHeldBack(renderer, withUUID(renderer.valueForInputKey(key)));
    });
}

void saveAccountDataTo(QVariantMap& dictionary, const HYProtocolRenderer& renderer) {
    const QVariantMap before = dictionary.take(storedKey).toMap();
    QVariantMap entries;
    for (const QString& key : renderer.ports().accountInputKeys) {
        const QVariant uuid = renderer.valueForInputKey(key);
        if (const OfferedAccount named = withUUID(uuid); named.account)
            entries[key] = QVariantMap{
                {typeKey, named.serviceName}, {userNameKey, named.userName}, {uuidKey, named.account->uuidString()}};
        else if (uuid.isValid() && before[key].toMap()[uuidKey] == uuid)
            entries[key] = before[key];
    }
    if (!entries.isEmpty()) dictionary[storedKey] = entries;
}

void autoSelectAccountFromDictionary(HYProtocolRenderer& renderer, const QVariantMap& dictionary, bool mayChoose) {
    const PortClasses& ports = renderer.ports();
    if (!ports.accountInputKeys.contains(ports.inputAutoSelectionInputKey)) return;
    const QVariantMap entries = dictionary[storedKey].toMap();
    for (const QString& key : ports.accountInputKeys) {
        const QVariantMap entry = entries[key].toMap();
        const auto found = (mayBeGivenAccounts(renderer) ? storedAs(entry) : withUUID(entry[uuidKey])).account;
        if (found)
            give(renderer, found, key);
        else if (mayChoose && key == ports.inputAutoSelectionInputKey)
            restoreAccountWithFirstAvailable(renderer, key);
    }
}

void preselectForFirstInput(HYProtocolRenderer& renderer) {
    const QString key = renderer.ports().accountInputKeys.value(0);
    if (!key.isEmpty() && allowedNames(renderer, key) && !withUUID(renderer.valueForInputKey(key)).account)
        restoreAccountWithFirstAvailable(renderer, key);
}

} // namespace vela::AccountInputs
