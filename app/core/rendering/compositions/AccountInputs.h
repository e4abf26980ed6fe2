#pragma once

#include "platform/object/Value.h"

namespace vela {

class HYProtocolRenderer;
class ServiceAccount;

// An account as compositions get it.
struct OfferedAccount {
    Ref<ServiceAccount> account;
    QString serviceName, userName;
    QVariantMap data; // with its tokens: never saved, logged or shown
};

// The inputs of compositions that take an account. Such an input holds the account's UUID, and the one of the same name
// with "Data" behind it gets all the rest. The UUID of an account that is not here stays, to be saved: the user's
// secrets may only be locked. From any thread; nothing here waits for the accounts themselves.
//
// A composition that came with a show is given no account by itself, and none at all before the user allows it: it
// could show the tokens to everybody.
namespace AccountInputs {

// Whoever keeps the accounts tells of all of them at each change, in the user's order.
void offer(const QList<OfferedAccount>& accounts);
// The accounts of the services that the composition names for the input; all when it names none.
QList<OfferedAccount> offeredFor(const HYProtocolRenderer& renderer, const QString& inputKey);
inline const QString didChangeNotification = QStringLiteral("HYOfferedAccountsDidChangeNotification");

// Whether the account that the input names has other data than the composition was given.
bool hasNewData(const HYProtocolRenderer& renderer, const QString& inputKey);
// Whether a chosen account waits for the user's word.
bool areHeldBack(const HYProtocolRenderer& renderer);
// Before a render: fills or empties the input's data.
void updateAccountData(HYProtocolRenderer& renderer, const QString& inputKey);

// In the dictionary of a variant or a source.
inline const QString storedKey = QStringLiteral("accountDataPersistance");
// What the dictionary says already of an account that is not here stays.
void saveAccountDataTo(QVariantMap& dictionary, const HYProtocolRenderer& renderer);
// For a composition whose automatic choice is an account. Finds the stored ones by UUID, else by service and user name.
// Where that fails, or nothing is stored, it may choose the first that fits.
void autoSelectAccountFromDictionary(HYProtocolRenderer& renderer, const QVariantMap& dictionary, bool mayChoose);
// Gives the first account input the first account that fits, if it names services and has no account yet.
void preselectForFirstInput(HYProtocolRenderer& renderer);

} // namespace AccountInputs

} // namespace vela
