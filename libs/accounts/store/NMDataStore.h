#pragma once

#include "libs/accounts/AccountDelegates.h"
#include "libs/accounts/store/NMKeychainStore.h"

namespace vela {

// Where accounts are kept: what is sensitive among the secrets, the rest in a file for each key. Safe from any thread.
// Saving returns at once, and a later read gets what was saved.
class NMDataStore {
public:
    enum Kind { Public, Sensitive };

    static NMDataStore& shared();

    NMKeychainStore& keychain();
    void saveObject(const QVariant& object, const QString& key, Kind kind); // only tests call it
    // `edit` may run later and on another thread. A file that can't be read is left alone, a damaged one set aside.
    void updateObject(const QString& key, StoredValueEdit edit, Kind kind);
    // Invalid when there is none.
    QVariant loadObjectFromPublicDataStoreFor(const QString& key);
    // Before quitting. Tries once more what has failed; false when secrets are left unwritten.
    bool waitUntilSaved();

    // Once for each user, makes managed accounts of what early versions kept under the keys of `oldAccounts`. True when
    // there were any. Main thread.
    bool convertOldUserAccountsData();
    Weak<NMAccountConstantsCompatibility> oldAccounts;

private:
    const Queue files_{"com.nemba.NMAccounts.files"};
    std::once_flag choosesKeychain_;
    NMKeychainStore* keychain_ = nullptr;
};

} // namespace vela
