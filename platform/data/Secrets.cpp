/*
 * Keeps secrets in the secret service and falls back to an encrypted file, so that a secret can be
 * stored while the service is locked or out of reach. A read asks the file first, then the
 * service, and gives a `SecretReading`; a write uses that reading to decide whether it may replace
 * the secret or must lay the new one apart. Names that could not be read are collected under
 * `mutex_` and looked at again by a timer, or after the user has unlocked them, and a notification
 * tells when some have opened. `get`, `set` and `remove` of the base class are built on these
 * reads and writes.
 */
#include "platform/data/Secrets.h"

#include "platform/data/Folders.h"
#include "platform/data/SecretFile.h"
#include "platform/data/SecretService.h"
#include "platform/object/NotificationCenter.h"
#include "platform/object/Try.h"
#include "platform/threads/Log.h"
#include "platform/threads/Queue.h"

#include <mutex>
#include <set>

namespace vela {

namespace {

using Name = SecretService::Name;

constexpr Seconds betweenLooks(5); // at what is locked: another program may have it unlocked

bool isMissing(const Error& error) {
    return error.is(SecretErrorDomain, SecretNotFound);
}
// For removals: what is not there need not be removed.
Result<void> unlessMissing(const Result<void>& result) {
    return isMissing(result.error()) ? Result<void>() : result;
}

// The service, and the file for what the service did not take. What the file has under the name itself is whole and
// newer than what the service has. Under names of their own lie there what is to be joined with the service's, should
// that turn out to have some, and notes of what it holds: when it is out of reach, the answer must not be that there is
// nothing.
class AllSecrets : public Secrets {
public:
    AllSecrets(const QString& folder, std::unique_ptr<SecretService> service)
        : file_(folder), service_(std::move(service)) {}

    SecretReading read(const QString& service, const QString& account) const override {
        velaLog(LogAccounts, 4, QStringLiteral("Reads the secret \"%1\"").arg(service));
        const auto whole = file_.get(service, account), apart = file_.get(apartOf(service), account);
        const auto later = apart ? std::optional(*apart) : std::nullopt;
        if (whole) return found(service, account, *whole, later);
        const bool isDamaged = whole.error().is(SecretErrorDomain, SecretsDamaged);
        // A file that can't be read for another reason may hold something newer than the service,
        // so the service's answer must not be given in its place. A damaged one has nothing left
        // to offer, and the service is asked.
        if (!isMissing(whole.error()) && !isDamaged) return {service, account, whole.error()};

        const auto kept = fromService({service, account});
        if (kept) return found(service, account, *kept, later);
        if (!isMissing(kept.error())) return hidden(service, account, kept.error(), later);
        // The service has none, but the damaged file may have had one: the reading must not claim
        // that there was nothing.
        if (isDamaged) return {service, account, whole.error()};
        return found(service, account, {}, later);
    }

    Result<void> write(const SecretReading& reading, const std::optional<QByteArray>& secret) override {
        const QString &service = reading.service(), &account = reading.account();
        const bool isLost = reading.obstacle().is(SecretErrorDomain, SecretsDamaged);
        if (reading.obstacle() && !isLost) {
            // The note comes first. Were the secret laid apart without it, a later read without
            // the service could take the hidden one for missing.
            TRY(file_.set(noteOf(service), account, {}));
            return secret ? file_.set(apartOf(service), account, *secret) : forget(apartOf(service), account);
        }

        // Having no service counts as a failure to store, which leads to the file below.
        const Result<void> kept = !service_ ? unavailable()
                                  : secret  ? service_->set({service, account}, *secret)
                                            : unlessMissing(service_->remove({service, account}));
        // The service still holds the secret, so reporting success would let it come back with the
        // next read.
        if (!kept && !secret && isNoted({service, account})) return kept;
        // The reading found nothing, yet the service now refuses. It may be hiding a locked
        // secret, so the new one is laid apart for joining instead of being declared whole.
        if (!kept && secret && service_ && !reading.stored()) return file_.set(apartOf(service), account, *secret);
        // `read` prefers the file, so its copy has to go once the service has the new secret, or
        // the old one would hide it. If the service has "a" and refuses "b", the file gets "b",
        // and reads give "b" until a later write reaches the service.
        TRY(!kept && secret ? file_.set(service, account, *secret) : forget(service, account));
        // Only after the whole secret is in its place: if that fails, what was laid apart is still
        // there.
        TRY(forget(apartOf(service), account));
        // The file alone has taken the change. The note stays as it is, since the service may
        // still hold an older secret.
        if (!kept) return {};
        return secret ? file_.set(noteOf(service), account, {}) : forget(noteOf(service), account);
    }

    void askToUnlock() override {
        // Only one question at a time, however often the button is pressed.
        if (!service_ || isAsking_.exchange(true)) return;
        Queue::global().async([this] {
            std::unique_lock lock(mutex_);
            const QList<Name> names(locked_.begin(), locked_.end());
            // The user may take minutes to answer. Reads on other threads must be able to note
            // locked names meanwhile.
            lock.unlock();
            const auto unlocked = service_->unlock(names);
            isAsking_ = false;
            if (unlocked) lookAgain();
        });
    }

private:
    static QString apartOf(const QString& service) { return QStringLiteral("apart: ") + service; }
    static QString noteOf(const QString& service) { return QStringLiteral("in the secret service: ") + service; }
    // A file that can't be read counts as having no note.
    bool isNoted(const Name& name) const { return bool(file_.get(noteOf(name.service), name.account)); }
    // A damaged file has nothing that could be removed, and is set aside when something is stored.
    Result<void> forget(const QString& service, const QString& account) {
        const auto removed = file_.remove(service, account);
        return removed.error().is(SecretErrorDomain, SecretsDamaged) ? Result<void>() : unlessMissing(removed);
    }
    static Error unavailable() { return {SecretErrorDomain, SecretsNotAvailable}; }

    // SecretNotFound only when it is sure that the service has none.
    Result<QByteArray> fromService(const Name& name, bool triesToUnlock = true) const {
        if (!service_) return Error(SecretErrorDomain, SecretNotFound);
        auto kept = service_->get(name, triesToUnlock);
        if (kept && !isNoted(name)) (void)file_.set(noteOf(name.service), name.account, {}); // the notes were lost
        if (kept) return kept;
        // Some services answer "not found" for what is locked. With a note and a locked
        // collection, the secret is taken to be hidden, not gone.
        if (isMissing(kept.error()) && isNoted(name) && service_->isLocked()) kept = SecretService::lockedError();
        const bool hasNoService = kept.error().is(SecretErrorDomain, SecretsNotAvailable);
        // Nothing says that a service ever held this name, so the file alone decides. This is what
        // makes the fallback work on a desktop without a service.
        if (hasNoService && !isNoted(name)) return Error(SecretErrorDomain, SecretNotFound);
        if (!isMissing(kept.error())) watch(name);
        return kept;
    }

    void watch(const Name& name) const {
        std::lock_guard lock(mutex_);
        locked_.insert(name);
        if (!watching_.isActive()) watching_ = Timer(Queue::global(), betweenLooks, [this] { lookAgain(); });
    }

    void lookAgain() const {
        std::unique_lock lock(mutex_);
        // Taken out and looked at without the lock, because `fromService` calls `watch`, which
        // locks the same mutex. Say "a" and "b" were locked and "a" has opened: `locked_` then
        // holds just "b", the timer stays, and one notification is posted.
        const auto before = std::exchange(locked_, {});
        lock.unlock();
        bool hasOpened = false;
        for (const Name& name : before) { // those that are still locked are noted again
            // Does not try to unlock, as this comes back every few seconds.
            const auto kept = fromService(name, false);
            // A certain "there is none" is news as well: the name is no longer blocked.
            hasOpened |= kept || isMissing(kept.error());
        }
        lock.lock();
        // Asked under the lock again, as other threads may have added names during the look.
        if (locked_.empty()) watching_ = {};
        lock.unlock();
        if (hasOpened) NotificationCenter::shared().post(SecretsDidOpenNotification);
    }

    // Mutable because reading may restore a lost note.
    mutable SecretFile file_;
    const std::unique_ptr<SecretService> service_; // null without one
    std::atomic<bool> isAsking_ = false;
    mutable std::mutex mutex_; // guards the rest
    mutable std::set<Name> locked_;
    mutable Timer watching_;
};

} // namespace

Secrets& Secrets::shared() {
    // Never deleted: the timer and queued work use it through a bare pointer.
    static auto& secrets =
        *new AllSecrets(applicationSupportFolder() + QStringLiteral("/Secrets"), std::make_unique<SecretService>());
    return secrets;
}

std::unique_ptr<Secrets> Secrets::inFolder(const QString& folder) {
    return std::make_unique<AllSecrets>(folder, nullptr);
}

SecretReading Secrets::found(const QString& service, const QString& account, const std::optional<QByteArray>& stored,
                             const std::optional<QByteArray>& later) {
    SecretReading reading(service, account, {});
    reading.stored_ = stored;
    reading.later_ = later;
    return reading;
}

SecretReading Secrets::hidden(const QString& service, const QString& account, const Error& obstacle,
                              const std::optional<QByteArray>& later) {
    // `stored_` stays empty here, and the obstacle tells that this means unknown rather than none.
    SecretReading reading(service, account, obstacle);
    reading.later_ = later;
    return reading;
}

Result<QByteArray> Secrets::get(const QString& service, const QString& account) const {
    const SecretReading reading = read(service, account);
    // The newest comes first, even with an obstacle: if "b" was laid apart while the service was
    // locked, this gives "b" without waiting for the older one.
    if (reading.later()) return *reading.later();
    if (reading.stored()) return *reading.stored();
    if (reading.obstacle()) return reading.obstacle();
    return Error::describing(SecretErrorDomain, SecretNotFound, QStringLiteral("No password is stored for this."));
}

Result<void> Secrets::set(const QString& service, const QString& account, const QByteArray& secret) {
    // Reads first because `write` depends on what was found: an unreadable secret is kept and the
    // new one laid beside it.
    return write(read(service, account), secret);
}

Result<void> Secrets::remove(const QString& service, const QString& account) {
    const SecretReading reading = read(service, account);
    // Returns before anything is changed, so what was laid apart stays, too.
    if (reading.obstacle()) return reading.obstacle();
    if (!reading.stored() && !reading.later())
        return Error::describing(SecretErrorDomain, SecretNotFound, QStringLiteral("No password is stored for this."));
    return write(reading, std::nullopt);
}

} // namespace vela
