#include "libs/accounts/NMAccount.h"

#include "libs/accounts/NMAccountConstants.h"
#include "libs/accounts/NMAccountLog.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/services/FacebookLogin.h"
#include "libs/accounts/services/NMNetworkService.h"
#include "libs/accounts/store/AccountPropertyKeys.h"
#include "libs/accounts/store/NMAccountDataStorageProvisioningService.h"
#include "libs/accounts/store/NMDataStore.h"
#include "libs/accounts/web/OAuth1.h"
#include "libs/accounts/web/WebServices.h"
#include "platform/data/Bundle.h"
#include "platform/graphics/PictureFile.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Images.h"

#include <QPixmap>
#include <algorithm>

namespace vela {

namespace Key = NMAccountPrivatePropertyKey;

NMAccount::NMAccount(NMWebServiceProvider provider, const QUuid& uuid) : provider_(provider), uuid_(uuid) {}

NMAccount::~NMAccount() = default;

void NMAccount::setup() {
    if (uuid_.isNull()) return;
    networkService_ = NMNetworkService::makeFor(refOf(this));
    dataStorageService_ = makeStorageService();
}

Ref<NMAccountDataStorageProvisioningService> NMAccount::makeStorageService() {
    return std::make_shared<NMAccountDataStorageProvisioningService>(refOf(this));
}

QString NMAccount::uuidString() const {
    return uuid_.isNull() ? QString() : uuid_.toString(QUuid::WithoutBraces).toUpper();
}

QString NMAccount::description() const {
    return QStringLiteral("<%1: %2>").arg(className(), uuidString());
}

void NMAccount::announceChange() {
    NotificationCenter::shared().post(NMAccountsAccountsDidChangeNotification);
}

void NMAccount::noteContact(bool hasAnswered) {
    const Contact now = hasAnswered ? Contact::Answered : Contact::Silent;
    if (contact() == now && hasAnswered) return;
    contact = now;
    announceChange();
}

void NMAccount::setAccessToken(const QString& token) {
    if (token.isNull()) return NMAccountLog::logWithLocation("CRASH: The access token has been set to nil");
    accessToken_ = token;
}

void NMAccount::setRefreshToken(const QString& token) {
    if (token.isNull()) return NMAccountLog::logWithLocation("CRASH: The refresh token has been set to nil");
    refreshToken_ = token;
}

bool NMAccount::accountOfServiceExists() const {
    const auto accounts = NMAccountManager::shared().accountsFor(provider_);
    return !accounts.isEmpty() && !accounts.first()->uuid().isNull();
}

QString NMAccount::serviceAddress(const QString& role, const QString& path) const {
    return WebServices::shared().address(provider_, role, path);
}

QString NMAccount::pageOfUser(const QString& ending) const {
    const QString name = userName;
    return name.isNull() ? QString()
                         : serviceAddress("web", '/' + QString::fromLatin1(QUrl::toPercentEncoding(name)) + ending);
}

QIcon NMAccount::serviceImage() const {
    return serviceImageName().isEmpty() ? QIcon() : imageNamed(serviceImageName());
}

QUrl NMAccount::serviceImageURL() const {
    const QString path = Bundle::main().resource(serviceImageName(), "svg", "images/pictures");
    return path.isEmpty() ? QUrl() : QUrl::fromLocalFile(path);
}

QIcon NMAccount::image() {
    const QString address = userImageURL;
    if (std::exchange(requestedImageURL_, address) != address) loadUserImage(address);
    const QImage picture = userImage;
    return picture.isNull() ? serviceImage() : QIcon(QPixmap::fromImage(picture));
}

void NMAccount::loadUserImage(const QString& address) {
    const QUrl url(address, QUrl::StrictMode);
    if (url.scheme() != u"https" && url.scheme() != u"http") return;
    sendRequest({.url = url, .sizeLimit = largestAnswer}, Queue::global(Queue::Quality::Utility),
                [weak = weakOf(this), address](Result<HttpAnswer> answer) {
                    const QImage picture = answer && answer->isSuccess() ? strangersPicture(answer->body) : QImage();
                    if (picture.isNull()) return;
                    Queue::main().async([weak, address, picture] {
                        const auto self = weak.lock();
                        if (self && self->requestedImageURL_ == address) self->userImage = picture;
                    });
                });
}

std::optional<NMWebServiceClientCredentials> NMAccount::registeredCredentials() const {
    const NMAccountManager& manager = NMAccountManager::shared();
    if (delegate()) return manager.credentialsFor(*this);
    std::optional<NMWebServiceClientCredentials> last;
    for (const auto& record : manager.webServiceClientCredentials())
        if (record.serviceProvider == provider_) last = record;
    return last;
}

bool NMAccount::isServiceSetUp() const {
    const auto credentials = registeredCredentials();
    return credentials && credentials->isComplete() && WebServices::shared().missingHosts(provider_).isEmpty();
}

void NMAccount::checkTokenExpiration() {
    if (networkService_ && traitsOf(provider_).isCheckedHourly && isServiceSetUp())
        networkService_->refreshAccountData();
}

void NMAccount::configure(const QVariantMap& dictionary) {
    if (dataStorageService_) dataStorageService_->configure(dictionary);
    if (networkService_ && isServiceSetUp()) networkService_->refreshAccountData();
}

QVariantMap NMAccount::dictionary() const {
    return dataStorageService_ ? dataStorageService_->dictionary() : QVariantMap{{"", ""}};
}

QVariantMap NMAccount::readableConfigurationDictionary() const {
    QVariantMap readable = dictionary();
    if (const auto token = FacebookToken::fromStored(readable.value(Key::facebookLoginToken))) {
        if (token->text.isNull()) return readable;
        readable.remove(Key::facebookLoginToken);
        readable.insert(Key::accessToken, token->text);
    } else if (const auto signing = OAuth1Token::fromStored(readable.value(Key::oaToken))) {
        readable.remove(Key::oaToken);
        readable.remove(Key::accessToken);
        if (!signing->key.isEmpty()) readable.insert(Key::accessToken, signing->key);
    }
    return readable;
}

QVariantMap NMAccount::emptyReadableConfigurationDictionary() {
    return {{Key::userName, ""}, {Key::accessToken, ""}};
}

void NMAccount::creationFinished(std::function<void()> completion) {
    if (const auto stored = findDuplicate(); stored && !isNamesakeOf(*stored)) {
        stored->renewFrom(*this);
        return Queue::main().async([completion = std::move(completion)] {
            if (completion) completion();
        });
    }
    if (isDuplicate(true)) return;
    NMAccountDelegate* manager = delegate();
    if (!manager) return NMAccountLog::log("The account delegate is nil for : " + description());
    manager->finalizedAccountCreationFor(refOf(this), std::move(completion));
}

void NMAccount::renewFrom(const NMAccount& newer) {
    if (userName() != newer.userName()) willBeDeleted(); // no token stays behind under a former name
    dataStorageService_->configure(newer.dictionary());
    contact = newer.contact();
    isTokenValid = true;
    dataUpdated();
}

void NMAccount::dataUpdated() {
    if (NMAccountDelegate* manager = delegate()) manager->accountsDataUpdated();
}

QString NMAccount::deletionNotificationName() const {
    const ProviderTraits& traits = traitsOf(provider_);
    return traits.announcesDeletion ? traits.accountDidChangeNotificationString : QString();
}

bool NMAccount::isSameUser(const NMAccount& other) const {
    for (const NMAccount* account : {&other, this})
        if (account->userName().isNull())
            NMAccountLog::logWithLocation("CRASH: The account username is nil in duplicate check for : " +
                                          account->description());
    return areEqualTexts(identifier, other.identifier) || isEqualByUsernameAnyTypeFrom(other);
}

bool NMAccount::isDuplicate(bool notifyUser) const {
    if (!findDuplicate()) return false;
    if (const QString name = userName; notifyUser && !name.isNull())
        NotificationCenter::shared().post(
            NMAccountErrorNotification, this,
            {{serviceName() + '(' + name + ") error.", int(NMAccountsInternalError::accountAlreadyExists)}});
    return true;
}

Ref<NMAccount> NMAccount::findDuplicate() const {
    auto found = NMAccountManager::shared().accountsFor(provider_);
    found.removeIf([this](const auto& other) { return !isSameUser(*other); });
    std::ranges::stable_partition(found, [this](const auto& other) { return !isNamesakeOf(*other); });
    return found.value(0);
}

bool NMAccount::isNamesakeOf(const NMAccount& other) const {
    const QString own = identifier, others = other.identifier;
    return !own.isNull() && !others.isNull() && own != others;
}

bool NMAccount::isEqualByUsernameAnyTypeFrom(const NMAccount& other) const {
    return other.provider_ == provider_ && areEqualTexts(userName, other.userName);
}

void NMAccount::removeLegacyTokenEntries() {
    NMKeychainStore& keychain = NMDataStore::shared().keychain();
    const ProviderTraits& traits = traitsOf(provider_);
    if (!FacebookToken::fromStored(keychain.objectForKey(traits.keychainTokenKey))) return;
    keychain.removeObjectForKey(traits.keychainTokenKey);
    keychain.removeObjectForKey(traits.keychainScreenNameKey);
    keychain.synchronize();
}

} // namespace vela
