#pragma once

#include "platform/net/HttpClient.h"
#include "platform/threads/HostClock.h"

#include <QFile>

struct curl_slist;

namespace vela {

// An error with a text for the user. Of the address it shows the host alone.
Error urlError(UrlErrorCode code, const QUrl& url = {});
// Whether a request failed before it was sent. Then it may be made again, and nothing is done twice.
bool hasReachedNobody(const Error& error);

// One request on its way through curl, with the redirects that it meets. Once started, the HTTP thread alone touches it
// and makes the calls of the virtual functions, which must not wait.
class HttpTransfer {
public:
    explicit HttpTransfer(const HttpRequest& request) : request_(request) {}
    virtual ~HttpTransfer();
    HttpTransfer(const HttpTransfer&) = delete;

    // Called at once by the thread that cancels.
    virtual void willCancel() {}

    // How long nothing that is sent may arrive until a connection counts as lost. Tests don't wait for so long.
    static inline Seconds longestDeafness{60};

protected:
    virtual void responded(const HttpAnswer& head) = 0;
    // False keeps the bytes back: they come again after HttpThread::resume.
    virtual bool received(QByteArrayView bytes) = 0;
    virtual void sent(qint64 /*done*/, qint64 /*total*/) {}
    virtual void ended(const Error& error) = 0;

    // For `received`: ends the transfer with that error.
    void fail(UrlErrorCode code) { failure_ = code; }

private:
    friend class HttpThread;
    friend struct CurlCallbacks;

    // Makes the curl handle ready for the request's present address.
    Error prepare();
    Error prepareFields();
    Error prepareBody();
    // Called with curl's result. True when a redirect wants the request to be prepared and carried out again.
    bool finish(int curlCode);
    bool isRedirect() const;
    void follow();
    void respond();
    void end(const Error& error);
    Error errorFor(int curlCode) const;
    std::optional<Clock::time_point> deadline() const;

    HttpRequest request_;
    HttpAnswer answer_; // without a body
    void* curl_ = nullptr;
    curl_slist* fields_ = nullptr;
    QFile file_;
    qint64 unread_ = 0; // of the file
    qint64 sent_ = 0;
    Clock::time_point lastMove_;
    int redirects_ = 0;
    bool hasResponded_ = false, isPaused_ = false, hasEnded_ = false;
    std::optional<UrlErrorCode> failure_;
};

} // namespace vela
