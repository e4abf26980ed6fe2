#include "libs/accounts/signin/PendingSignIn.h"

#include "libs/accounts/AccountErrors.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/protocols/AccountNotificationNames.h"
#include "libs/accounts/services/NMNetworkService.h"
#include "libs/accounts/web/WebServices.h"
#include "platform/net/HttpServer.h"

#include <QRandomGenerator>
#include <QUrlQuery>
#include <cerrno>

namespace vela {

namespace {

Weak<PendingSignIn> pending; // main thread
std::mutex stateMutex;
QString pendingState;

void publishState(const QString& state) {
    std::lock_guard lock(stateMutex);
    pendingState = state;
}

QString newState() {
    quint32 bits[4];
    QRandomGenerator::system()->fillRange(bits);
    return QString::fromLatin1(QByteArray(reinterpret_cast<const char*>(bits), sizeof bits).toHex());
}

QString queryItem(const QUrl& url, const QString& name) {
    return QUrlQuery(url).queryItemValue(name, QUrl::FullyDecoded);
}

// The path names the service by its word, or by its title with or without blanks.
bool isRedirectFor(const QUrl& url, const ProviderTraits& service, const QString& state) {
    const QStringList parts = url.path().toLower().remove(' ').split('/');
    const bool namesService = parts.contains(service.word) || parts.contains(service.title.toLower().remove(' '));
    return namesService && (!service.returnsState || queryItem(url, "state") == state);
}

HttpServerAnswer page(int status, const QString& text) {
    return {status,
            {{"Content-Type", "text/html; charset=utf-8"},
             {"Cache-Control", "no-store"},
             {"Referrer-Policy", "no-referrer"}},
            "<!DOCTYPE html><title>velaCast</title><p>" + text.toHtmlEscaped().toUtf8() + "</p>"};
}

} // namespace

PendingSignIn::PendingSignIn(Ref<NMAccount> account, Handler handler)
    : account_(std::move(account)), state_(newState()), handler_(std::move(handler)) {}

PendingSignIn::~PendingSignIn() {
    cancel();
}

Result<Ref<PendingSignIn>> PendingSignIn::begin(const Ref<NMAccount>& account, Handler handler) {
    if (const auto earlier = pending.lock()) earlier->cancel();
    NMAccountManager::shared().forgetLastError();

    const auto signIn = make<PendingSignIn>(account, std::move(handler));
    const auto credentials = account->registeredCredentials();
    if (const QUrl address(credentials ? credentials->redirectURI : QString()); isLoopbackHttp(address))
        if (const auto listening = signIn->listen(address); !listening) return listening.error();
    signIn->redirects_ =
        NotificationCenter::shared().observe(signIn.get(), NMAccountURLEventNotification, nullptr,
                                             [self = signIn.get()](Notification& event) { self->take(event); });
    pending = signIn;
    publishState(signIn->state_);
    return signIn;
}

QString PendingSignIn::state() {
    std::lock_guard lock(stateMutex);
    return pendingState;
}

void PendingSignIn::cancel() {
    redirects_.reset();
    server_.reset();
    if (std::exchange(handler_, {})) publishState({});
}

Result<void> PendingSignIn::listen(const QUrl& address) {
    const ProviderTraits& service = traitsOf(account_->serviceType());
    const QByteArray path = address.path().isEmpty() ? "/" : address.path(QUrl::FullyEncoded).toLatin1();
    const auto answer = [&service, path, state = state_](const HttpServerRequest& request,
                                                         const HttpResponder& responder) {
        if (request.method != "GET" || request.path != path) return responder.send(page(404, httpReason(404)));
        // Any page may ask for this address as that of a picture. Only the user's browser itself comes from the
        // service.
        const QByteArray place = request.headers.value("Sec-Fetch-Dest");
        if (!place.isEmpty() && place != "document") return responder.send(page(403, httpReason(403)));
        const QUrl url("velacast2://nmaccounts/" + service.word + "/oauth/redirect?" +
                       QString::fromUtf8(request.query));
        if (!isRedirectFor(url, service, state)) return responder.send(page(400, httpReason(400)));
        const auto refusal = Refusal::inRedirect(url);
        responder.send(page(200, refusal ? refusal->explanation(service.provider)
                                         : "You can close this page and return to velaCast."));
        Queue::main().async([url] {
            NotificationCenter::shared().post(NMAccountURLEventNotification, nullptr,
                                              {{"URL", url}, {"handled", false}});
        });
    };
    server_ = std::make_shared<HttpServer>(HttpServerOptions{.loopbackOnly = true, .bodyLimit = 4096}, answer);
    const int port = address.port(80);
    const auto started = server_->start(port);
    if (started) return {};
    if (!started.error().is(PosixErrorDomain, EADDRINUSE)) return started.error();
    return errorWithDescription(QStringLiteral("Port %1 is in use, so velaCast cannot receive the sign-in.").arg(port));
}

void PendingSignIn::take(Notification& event) {
    const QUrl url = event.userInfo.value("URL").toUrl();
    if (!isRedirectFor(url, traitsOf(account_->serviceType()), state_)) return;
    event.userInfo.insert("handled", true);
    const Handler handler = handler_;
    cancel();
    if (const auto refusal = Refusal::inRedirect(url)) account_->networkService()->reportRefusal(*refusal);
    handler(queryItem(url, "code"));
}

QString setUpInstructions(NMWebServiceProvider provider) {
    const WebServices& services = WebServices::shared();
    const QString address = services.credentials(provider).redirectURI;
    QStringList paragraphs{QStringLiteral("To sign in to %1, register an application of your own there%2. Enter its "
                                          "client ID and secret in %3 and start velaCast again.")
                               .arg(getStringKeyFor(provider),
                                    address.isEmpty() ? QString() : " with the redirect address " + address,
                                    services.path())};
    if (!traitsOf(provider).isUsed)
        paragraphs.prepend("Nothing that comes with velaCast uses an account at " + getStringKeyFor(provider) + '.');
    if (const QStringList hosts = services.missingHosts(provider); !hosts.isEmpty())
        paragraphs.append("The file must also name these \"hosts\" of the service: " + hosts.join(", ") + '.');
    if (!services.problem().isEmpty()) paragraphs.append(services.problem());
    using enum NMWebServiceProvider;
    if (provider == youtube || provider == twitch || provider == facebook)
        paragraphs.append(
            "To stream there, a stream key is enough: choose \"Custom RTMP Server\" in the output's settings, "
            "and paste the address and the key that the platform's own page shows.");
    return paragraphs.join("\n\n");
}

} // namespace vela
