#include "app/remote/HYHTTPSecurityProvider.h"

#include "platform/data/Secrets.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"

#include <QCryptographicHash>
#include <QRandomGenerator>

namespace vela {

namespace {

const QString Service = QStringLiteral("velaCast Remote Control Password");
const QString Account = QStringLiteral("com.nemba.velaCast.remotecontrol.password");
const QString LegacyKey = QStringLiteral("HYHTTPServerPassword");
// Says that there is a password. The place where it is kept may have lost it, which must not open the door.
const QString IsSetKey = QStringLiteral("HYHTTPServerHasPassword");

std::atomic<bool> isSharedMade = false;

QByteArray digest(const QByteArray& bytes) {
    return QCryptographicHash::hash(bytes, QCryptographicHash::Sha256);
}

// Digests are compared, so that not even the length tells anything.
bool isSameSecret(const QByteArray& one, const QByteArray& other) {
    const QByteArray a = digest(one), b = digest(other);
    int difference = 0;
    for (qsizetype i = 0; i < a.size(); ++i) difference |= a[i] ^ b[i];
    return difference == 0;
}

// Three groups of four that nobody misreads: 58 bits.
QString newPassword() {
    static const QString letters = QStringLiteral("abcdefghjkmnpqrstuvwxyz23456789");
    QString text;
    for (int i = 0; i < 12; ++i) {
        if (i && i % 4 == 0) text += '-';
        text += letters[QRandomGenerator::system()->bounded(int(letters.size()))];
    }
    return text;
}

void print(const QString& text) {
    printf("HYHTTPSecurityProvider: %s\n", qUtf8Printable(text));
    fflush(stdout);
}

} // namespace

HYHTTPSecurityProvider& HYHTTPSecurityProvider::shared() {
    static const auto& provider = *new Ref<HYHTTPSecurityProvider>(make<HYHTTPSecurityProvider>(Secrets::shared()));
    isSharedMade = true;
    return *provider;
}

void HYHTTPSecurityProvider::finishWriting() {
    if (isSharedMade) shared().synchronize();
}

void HYHTTPSecurityProvider::setup() {
    passwordToken_ = password.observe(this, [this](const QString&) { isUnknown_ = false; });
    secretsToken_ = NotificationCenter::shared().observe(this, SecretsDidOpenNotification, nullptr,
                                                         [this](Notification&) { retry(); });
    if (const QString legacy = UserDefaults::standard().stringValue(LegacyKey); !legacy.isEmpty()) password = legacy;
    queue_.async([self = refOf(this)] {
        if (self->isUnknown_) self->readStoredPassword();
        self->firstReading_.set_value();
    });
}

QString HYHTTPSecurityProvider::admitPassword(QString value) {
    if (queue_.isCurrent()) return wasAssigned_ ? password() : value; // what was read
    wasAssigned_ = true;
    UserDefaults::standard().setValue(IsSetKey, !value.isEmpty());
    queue_.async([self = refOf(this), value] {
        self->unstored_ = value;
        self->storePassword();
    });
    return value.isEmpty() ? QString() : value;
}

QString HYHTTPSecurityProvider::hash() const {
    const QString text = password;
    return text.isEmpty() ? QString() : QString::fromLatin1(digest(text.toUtf8()).toHex());
}

bool HYHTTPSecurityProvider::passwordIsValid(const QString& sentHash) const {
    const QString own = hash();
    return !own.isNull() && isSameSecret(own.toUtf8(), sentHash.toUtf8());
}

bool HYHTTPSecurityProvider::plainPasswordIsValid(const QByteArray& utf8) const {
    const QString own = password;
    return !own.isNull() && isSameSecret(own.toUtf8(), utf8);
}

void HYHTTPSecurityProvider::makeUpPassword() {
    isMakingUp_ = true; // nobody gets in between the reading and the new password
    const auto decide = [self = refOf(this)] {
        // One that can't be read now was noted when it was set.
        const bool mayBeThere = self->isUnknown_ && UserDefaults::standard().boolValue(IsSetKey);
        if (!mayBeThere && !self->hasPassword()) self->password = newPassword();
        self->isMakingUp_ = false;
    };
    if (!isUnknown_) return decide();
    queue_.async([decide] { Queue::main().async(decide); }); // behind the first reading
}

void HYHTTPSecurityProvider::waitUntilRead() const {
    if (isUnknown_) isRead_.wait_for(std::chrono::seconds(2));
}

void HYHTTPSecurityProvider::retry() {
    if (isRead_.wait_for(Seconds(0)) == std::future_status::ready)
        queue_.async([self = refOf(this)] { self->catchUp(); });
}

void HYHTTPSecurityProvider::synchronize() {
    if (wasAssigned_) queue_.sync([this] { catchUp(); });
}

void HYHTTPSecurityProvider::catchUp() {
    if (unstored_)
        storePassword();
    else if (isUnknown_)
        readStoredPassword();
}

void HYHTTPSecurityProvider::readStoredPassword() {
    const Result<QByteArray> stored = getStoredPassword();
    if (!stored && !stored.error().is(SecretErrorDomain, SecretNotFound))
        return didFail("error searching for stored password: ", stored.error());
    if (!stored && UserDefaults::standard().boolValue(IsSetKey)) {
        storageFailure = Error::describing(SecretErrorDomain, SecretNotFound,
                                           "The password that was set is lost, so nobody gets in. Set a new one.");
        return;
    }
    if (stored && !stored->isEmpty()) UserDefaults::standard().setValue(IsSetKey, true);
    password = !stored ? QString() : stored->isEmpty() ? QString("") : QString::fromUtf8(*stored);
    storageFailure = Error();
}

void HYHTTPSecurityProvider::storePassword() {
    const QString text = *unstored_;
    UserDefaults& defaults = UserDefaults::standard();
    const QString legacy = defaults.stringValue(LegacyKey);
    const bool isDone = text.isEmpty() ? deleteStoredPassword() : storeNewPassword(text);
    if (!legacy.isEmpty() && legacy == text && getStoredPassword().valueOr({}) != text.toUtf8())
        return print("failed migrating password from user defaults to keychain");
    if (!isDone) return;
    if (!legacy.isEmpty()) defaults.remove(LegacyKey); // else it would come back with the next launch
    unstored_.reset();
    storageFailure = Error();
}

Result<QByteArray> HYHTTPSecurityProvider::getStoredPassword() const {
    return secrets_.get(Service, Account);
}

bool HYHTTPSecurityProvider::storeNewPassword(const QString& text) {
    const Result<void> done = secrets_.set(Service, Account, text.toUtf8());
    if (!done) didFail("error storing new password: ", done.error());
    return bool(done);
}

bool HYHTTPSecurityProvider::deleteStoredPassword() {
    const Result<void> done = secrets_.remove(Service, Account);
    if (!done) didFail("error deleting stored password: ", done.error());
    return done || done.error().is(SecretErrorDomain, SecretNotFound);
}

void HYHTTPSecurityProvider::didFail(const char* what, const Error& error) {
    if (error != storageFailure()) print(what + error.localizedDescription());
    if (error.is(SecretErrorDomain, SecretNotFound)) return;
    storageFailure = error;
    if (error.is(SecretErrorDomain, SecretsLocked)) return;
    retryTimer_ = Timer::once(queue_, Seconds(10), [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->catchUp();
    });
}

} // namespace vela
