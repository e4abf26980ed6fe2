#include "platform/net/HttpTransfer.h"

#include "platform/net/Connecting.h"
#include "platform/net/NetworkStatus.h"
#include "platform/net/ThisMachine.h"
#include "platform/threads/Log.h"

#include <QCoreApplication>
#include <cerrno>
#include <cstring>
#include <curl/curl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>

namespace vela {

namespace {

constexpr int MostRedirects = 20;

QString errorText(UrlErrorCode code) {
    switch (code) {
    case UrlErrorCancelled:
        return QStringLiteral("The request was cancelled.");
    case UrlErrorBadUrl:
        return QStringLiteral("The address or a header field of the request is not valid.");
    case UrlErrorTimedOut:
        return QStringLiteral("The server %1 did not answer in time.");
    case UrlErrorUnsupportedUrl:
        return QStringLiteral("Only addresses that begin with http or https can be loaded.");
    case UrlErrorCannotFindHost:
        return QStringLiteral("The server %1 could not be found.");
    case UrlErrorCannotConnectToHost:
        return QStringLiteral("Could not connect to %1.");
    case UrlErrorNetworkConnectionLost:
        return QStringLiteral("The connection to %1 was lost.");
    case UrlErrorTooManyRedirects:
        return QStringLiteral("The server %1 redirects without end.");
    case UrlErrorNotConnectedToInternet:
        return QStringLiteral("The computer is not connected to the Internet.");
    case UrlErrorBadServerResponse:
        return QStringLiteral("The answer of %1 could not be read.");
    case UrlErrorDataLengthExceedsMaximum:
        return QStringLiteral("The answer of %1 is too long.");
    case UrlErrorSecureConnectionFailed:
        return QStringLiteral("Could not make a secure connection to %1.");
    case UrlErrorServerCertificateUntrusted:
        return QStringLiteral("The certificate of %1 is not trusted.");
    case UrlErrorCannotOpenFile:
        return QStringLiteral("The file to send could not be read.");
    case UrlErrorCannotWriteToFile:
        return QStringLiteral("The loaded file could not be written.");
    }
    return {};
}

bool isToken(const QByteArray& text) {
    return !text.isEmpty() &&
           std::ranges::all_of(text, [](char c) { return c > ' ' && c < 127 && !strchr("()<>@,;:\\\"/[]?={}", c); });
}

bool isFieldValue(const QByteArray& text) {
    return std::ranges::none_of(text, [](char c) { return c == '\r' || c == '\n' || c == '\0'; });
}

bool sameOrigin(const QUrl& a, const QUrl& b) {
    auto port = [](const QUrl& url) { return url.port(url.scheme() == u"https" ? 443 : 80); };
    return a.scheme() == b.scheme() && a.host() == b.host() && port(a) == port(b);
}

QUrl redirectionOf(const HttpAnswer& answer, const QUrl& url) {
    return url.resolved(QUrl::fromEncoded(answer.headers.value("Location")));
}

// Programs of this machine do what one of their own asks, so no server elsewhere may have us ask them.
bool leadsHere(const QUrl& from, const QUrl& to) {
    return isThisMachine(to.host()) && !isThisMachine(from.host());
}

} // namespace

Error urlError(UrlErrorCode code, const QUrl& url) {
    QVariantMap info{{ErrorDescriptionKey, errorText(code).replace(QLatin1String("%1"), url.host())}};
    if (url.isValid())
        info.insert(ErrorURLKey, url.adjusted(QUrl::RemoveUserInfo | QUrl::RemoveQuery | QUrl::RemoveFragment));
    return Error(UrlErrorDomain, code, info);
}

bool hasReachedNobody(const Error& error) {
    static constexpr int64_t codes[] = {UrlErrorNotConnectedToInternet, UrlErrorCannotFindHost,
                                        UrlErrorCannotConnectToHost, UrlErrorSecureConnectionFailed,
                                        UrlErrorServerCertificateUntrusted};
    return error.domain() == UrlErrorDomain && std::ranges::find(codes, error.code()) != std::end(codes);
}

struct CurlCallbacks {
    // A server's name is its owner's, who may let it lead to this machine, too. By https a server here answers only if
    // it has a certificate for that name, and a proxy may well be here, on a port of its own. Programs that we start
    // must not hold our connections open.
    static curl_socket_t makeSocket(HttpTransfer* transfer, curlsocktype, curl_sockaddr* to) {
        HostAddress address{.size = to->addrlen};
        std::memcpy(&address.storage, &to->addr, to->addrlen);
        const int port = ntohs(reinterpret_cast<const sockaddr_in&>(address.storage).sin_port); // also of IPv6
        const QUrl& url = transfer->request_.url;
        if (url.scheme() == u"http" && port == url.port(80) && isOwnAddress(address.text()) &&
            !isThisMachine(url.host())) {
            velaLog(LogMiscellaneous, 2,
                    QStringLiteral("A request was kept from %1, which leads to this computer").arg(url.host()));
            errno = ECONNREFUSED;
            return CURL_SOCKET_BAD;
        }
        const int made = socket(to->family, to->socktype | SOCK_CLOEXEC, to->protocol);
        // Where a VPN has taken over the way, or a router has forgotten it, nobody tells. Many requests share a
        // connection, and each would be sent there in vain, for a quarter of an hour.
        const auto patience = unsigned(HttpTransfer::longestDeafness.count() * 1000);
        setsockopt(made, IPPROTO_TCP, TCP_USER_TIMEOUT, &patience, sizeof patience);
        return made;
    }

    static size_t header(char* data, size_t, size_t length, HttpTransfer* transfer) {
        transfer->lastMove_ = Clock::now();
        if (transfer->hasResponded_) return length; // trailers
        QByteArray line = QByteArray(data, length).trimmed();
        if (line.startsWith("HTTP/")) {
            transfer->answer_ = {};
        } else if (auto colon = line.indexOf(':'); colon > 0) {
            transfer->answer_.headers.add(line.left(colon).trimmed(), line.mid(colon + 1).trimmed());
        } else if (line.isEmpty()) {
            long status = 0;
            curl_easy_getinfo(transfer->curl_, CURLINFO_RESPONSE_CODE, &status);
            transfer->answer_.status = int(status);
            // A question for the password may be answered by curl. What is final then shows with the body or the end.
            const bool mayGoOn = status == 401 && !transfer->request_.url.userName().isEmpty();
            if (status >= 200 && !transfer->isRedirect() && !mayGoOn) transfer->respond();
        }
        return length;
    }

    static size_t data(char* data, size_t, size_t length, HttpTransfer* transfer) {
        transfer->lastMove_ = Clock::now();
        if (transfer->isRedirect()) return length;
        transfer->respond();
        transfer->isPaused_ = !transfer->received({data, qsizetype(length)});
        if (transfer->failure_) return CURL_WRITEFUNC_ERROR;
        return transfer->isPaused_ ? CURL_WRITEFUNC_PAUSE : length;
    }

    static size_t read(char* into, size_t, size_t room, HttpTransfer* transfer) {
        const qint64 wanted = std::min(qint64(room), transfer->unread_);
        const qint64 count = transfer->file_.read(into, wanted);
        if (count < 0 || (count == 0 && wanted > 0)) { // also when it has become shorter
            transfer->fail(UrlErrorCannotOpenFile);
            return CURL_READFUNC_ABORT;
        }
        transfer->unread_ -= count;
        return size_t(count);
    }

    static int seek(HttpTransfer* transfer, curl_off_t offset, int origin) {
        if (origin != SEEK_SET || !transfer->file_.seek(offset)) return CURL_SEEKFUNC_FAIL;
        transfer->unread_ = transfer->file_.size() - offset;
        return CURL_SEEKFUNC_OK;
    }

    static int progress(HttpTransfer* transfer, curl_off_t, curl_off_t, curl_off_t total, curl_off_t done) {
        if (done == transfer->sent_) return 0;
        transfer->sent_ = done;
        transfer->lastMove_ = Clock::now();
        transfer->sent(done, total);
        return 0;
    }
};

HttpTransfer::~HttpTransfer() {
    curl_easy_cleanup(curl_);
    curl_slist_free_all(fields_);
}

Error HttpTransfer::prepare() {
    const QUrl& url = request_.url;
    if (!url.isValid() || url.isRelative() || !isToken(request_.method)) return urlError(UrlErrorBadUrl);
    if (url.scheme() != u"http" && url.scheme() != u"https") return urlError(UrlErrorUnsupportedUrl);
    if (url.host().isEmpty()) return urlError(UrlErrorBadUrl);

    if (curl_)
        curl_easy_reset(curl_);
    else
        curl_ = curl_easy_init();
    answer_ = {};
    sent_ = 0;
    lastMove_ = Clock::now();

    curl_easy_setopt(curl_, CURLOPT_PRIVATE, this);
    curl_easy_setopt(curl_, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl_, CURLOPT_QUICK_EXIT, 1L); // else all others wait for a name that is looked up in vain
    curl_easy_setopt(curl_, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(curl_, CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    curl_easy_setopt(curl_, CURLOPT_CONNECTTIMEOUT, 60L);
    curl_easy_setopt(curl_, CURLOPT_TCP_KEEPALIVE, 1L);
    curl_easy_setopt(curl_, CURLOPT_TCP_KEEPIDLE, 20L); // so that a silent connection is not lost with one packet
    curl_easy_setopt(curl_, CURLOPT_TCP_KEEPINTVL, 20L);
    curl_easy_setopt(curl_, CURLOPT_OPENSOCKETFUNCTION, &CurlCallbacks::makeSocket);
    curl_easy_setopt(curl_, CURLOPT_OPENSOCKETDATA, this);
    curl_easy_setopt(curl_, CURLOPT_HEADERFUNCTION, &CurlCallbacks::header);
    curl_easy_setopt(curl_, CURLOPT_HEADERDATA, this);
    curl_easy_setopt(curl_, CURLOPT_WRITEFUNCTION, &CurlCallbacks::data);
    curl_easy_setopt(curl_, CURLOPT_WRITEDATA, this);
    curl_easy_setopt(curl_, CURLOPT_XFERINFOFUNCTION, &CurlCallbacks::progress);
    curl_easy_setopt(curl_, CURLOPT_XFERINFODATA, this);
    curl_easy_setopt(curl_, CURLOPT_NOPROGRESS, 0L);

    curl_easy_setopt(curl_, CURLOPT_URL, url.toEncoded(QUrl::RemoveUserInfo | QUrl::RemoveFragment).constData());
    if (isThisMachine(url.host())) curl_easy_setopt(curl_, CURLOPT_PROXY, ""); // which would take it for its own
    if (!url.userName().isEmpty()) {
        curl_easy_setopt(curl_, CURLOPT_HTTPAUTH, CURLAUTH_BASIC | CURLAUTH_DIGEST);
        curl_easy_setopt(curl_, CURLOPT_USERNAME, url.userName(QUrl::FullyDecoded).toUtf8().constData());
        curl_easy_setopt(curl_, CURLOPT_PASSWORD, url.password(QUrl::FullyDecoded).toUtf8().constData());
    }
    if (auto error = prepareFields()) return error;
    return prepareBody();
}

Error HttpTransfer::prepareFields() {
    curl_slist_free_all(std::exchange(fields_, nullptr));
    auto append = [&](const QByteArray& line) { fields_ = curl_slist_append(fields_, line.constData()); };
    for (auto& [name, value] : request_.headers) {
        if (!isToken(name) || !isFieldValue(value)) return urlError(UrlErrorBadUrl);
        append(value.isEmpty() ? name + ";" : name + ": " + value);
    }
    if (!request_.headers.contains("User-Agent")) {
        const QByteArray version = QCoreApplication::applicationVersion().toUtf8();
        append("User-Agent: " + QCoreApplication::applicationName().toUtf8() +
               (version.isEmpty() ? "" : "/" + version));
    }
    if (request_.ignoresCaches) append("Cache-Control: no-cache");
    append("Expect:"); // else a second may pass before the body goes out
    curl_easy_setopt(curl_, CURLOPT_HTTPHEADER, fields_);
    if (!request_.headers.contains("Accept-Encoding")) curl_easy_setopt(curl_, CURLOPT_ACCEPT_ENCODING, "");
    return {};
}

Error HttpTransfer::prepareBody() {
    const QByteArray& method = request_.method;
    if (!request_.bodyFile.isEmpty()) {
        file_.close();
        file_.setFileName(request_.bodyFile);
        if (!file_.open(QIODevice::ReadOnly)) return urlError(UrlErrorCannotOpenFile);
        unread_ = file_.size();
        curl_easy_setopt(curl_, CURLOPT_UPLOAD, 1L);
        curl_easy_setopt(curl_, CURLOPT_INFILESIZE_LARGE, curl_off_t(unread_));
        curl_easy_setopt(curl_, CURLOPT_READFUNCTION, &CurlCallbacks::read);
        curl_easy_setopt(curl_, CURLOPT_READDATA, this);
        curl_easy_setopt(curl_, CURLOPT_SEEKFUNCTION, &CurlCallbacks::seek);
        curl_easy_setopt(curl_, CURLOPT_SEEKDATA, this);
    } else if (!request_.body.isEmpty() || method == "POST" || method == "PUT" || method == "PATCH") {
        curl_easy_setopt(curl_, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request_.body.size()));
        curl_easy_setopt(curl_, CURLOPT_POSTFIELDS, request_.body.constData());
    } else if (method == "HEAD") {
        curl_easy_setopt(curl_, CURLOPT_NOBODY, 1L);
    }
    curl_easy_setopt(curl_, CURLOPT_CUSTOMREQUEST, method.constData());
    return {};
}

bool HttpTransfer::isRedirect() const {
    switch (answer_.status) {
    case 301:
    case 302:
    case 303:
    case 307:
    case 308:
        return answer_.headers.contains("Location");
    default:
        return false;
    }
}

void HttpTransfer::follow() {
    const int status = answer_.status;
    QUrl target = redirectionOf(answer_, request_.url);
    if (sameOrigin(target, request_.url)) {
        if (target.userInfo().isEmpty()) target.setUserInfo(request_.url.userInfo());
    } else {
        request_.headers.remove("Authorization");
        request_.headers.remove("Cookie");
    }
    request_.url = target;

    const bool isPost = request_.method == "POST";
    if ((status == 303 && request_.method != "HEAD") || (isPost && (status == 301 || status == 302))) {
        request_.method = "GET";
        request_.body.clear();
        request_.bodyFile.clear();
        request_.headers.remove("Content-Type");
        request_.headers.remove("Content-Length");
    }
}

bool HttpTransfer::finish(int curlCode) {
    if (failure_)
        end(urlError(*failure_, request_.url));
    else if (curlCode != CURLE_OK)
        end(errorFor(curlCode));
    else if (isRedirect() && redirects_ == MostRedirects)
        end(urlError(UrlErrorTooManyRedirects, request_.url));
    else if (isRedirect() && leadsHere(request_.url, redirectionOf(answer_, request_.url)))
        end(urlError(UrlErrorBadServerResponse, request_.url));
    else if (isRedirect()) {
        redirects_++;
        follow();
        return true;
    } else {
        respond();
        end({});
    }
    return false;
}

void HttpTransfer::respond() {
    if (std::exchange(hasResponded_, true)) return;
    answer_.url = request_.url.adjusted(QUrl::RemoveUserInfo);
    responded(answer_);
}

void HttpTransfer::end(const Error& error) {
    if (std::exchange(hasEnded_, true)) return;
    file_.close();
    ended(error);
}

Error HttpTransfer::errorFor(int curlCode) const {
    auto code = UrlErrorNetworkConnectionLost;
    switch (curlCode) {
    case CURLE_URL_MALFORMAT:
        code = UrlErrorBadUrl;
        break;
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_RESOLVE_PROXY:
        code = UrlErrorCannotFindHost;
        break;
    case CURLE_COULDNT_CONNECT:
        code = UrlErrorCannotConnectToHost;
        break;
    case CURLE_OPERATION_TIMEDOUT:
        code = UrlErrorTimedOut;
        break;
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_SSL_CIPHER:
    case CURLE_SSL_CACERT_BADFILE:
        code = UrlErrorSecureConnectionFailed;
        break;
    case CURLE_PEER_FAILED_VERIFICATION:
        code = UrlErrorServerCertificateUntrusted;
        break;
    case CURLE_UNSUPPORTED_PROTOCOL: // said of answers that are no HTTP
    case CURLE_WEIRD_SERVER_REPLY:
    case CURLE_BAD_CONTENT_ENCODING:
        code = UrlErrorBadServerResponse;
        break;
    }
    long systemError = 0;
    curl_easy_getinfo(curl_, CURLINFO_OS_ERRNO, &systemError);
    if ((code == UrlErrorCannotConnectToHost && systemError == ENETUNREACH) ||
        (code == UrlErrorCannotFindHost && !reachabilityFlags()))
        code = UrlErrorNotConnectedToInternet;
    return urlError(code, request_.url);
}

std::optional<Clock::time_point> HttpTransfer::deadline() const {
    if (isPaused_ || request_.timeout <= Seconds(0)) return std::nullopt;
    return lastMove_ + clockSpan(request_.timeout);
}

} // namespace vela
