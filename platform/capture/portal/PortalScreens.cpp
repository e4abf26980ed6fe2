#include "capture/portal/PortalScreens.h"

#include "capture/ScreenCapturing.h"
#include "capture/portal/PipeWireReader.h"
#include "data/UserDefaults.h"

#include <QUuid>
#include <future>

namespace vela {

namespace {

const QString TokensKey = QStringLiteral("ScreenCastRestoreTokens");

struct Question {
    PortalSession session;
    std::promise<Result<PortalSession::Grant>> answer;
    Alarm isAnswered;
};

// The portal refuses the whole request for a token that is no UUID.
QString storedToken(const QString& choice) {
    const QString token = UserDefaults::standard().value(TokensKey).toMap().value(choice).toString();
    return QUuid::fromString(token).isNull() ? QString() : token;
}

void storeToken(const QString& choice, const QString& token) {
    UserDefaults::standard().updateValue(TokensKey, [&](const QVariant& stored) {
        QVariantMap tokens = stored.toMap();
        if (token.isEmpty())
            tokens.remove(choice);
        else
            tokens[choice] = token;
        return tokens;
    });
}

} // namespace

void PortalScreens::forgetChoice(const QString& choice) {
    storeToken(choice, {});
    std::lock_guard lock(mutex_);
    refused_.remove(choice);
}

Token PortalScreens::captureDisplay(DisplayRequest request, CaptureReceiver receiver) {
    return start(PortalSession::Monitor, std::move(request), std::move(receiver));
}

Token PortalScreens::captureWindow(WindowRequest request, CaptureReceiver receiver) {
    return start(PortalSession::Window, {.showsCursor = false, .choice = request.choice}, std::move(receiver));
}

Token PortalScreens::start(PortalSession::Kind kind, DisplayRequest request, CaptureReceiver receiver) {
    return CaptureRun::start(
        QStringLiteral("Screen cast"), std::move(receiver),
        [this, self = shared_from_this(), kind, request](CaptureRun& run) { return attempt(run, kind, request); });
}

Result<void> PortalScreens::attempt(CaptureRun& run, PortalSession::Kind kind, const DisplayRequest& request) {
    const auto question = std::make_shared<Question>();
    queueFor(request.choice).async([this, self = shared_from_this(), weak = std::weak_ptr(question), kind, request] {
        const auto wanted = weak.lock();
        if (!wanted) return;
        wanted->answer.set_value(ask(wanted->session, kind, request));
        wanted->isAnswered.ring();
    });
    for (auto woken = Alarm::TimedOut; woken != Alarm::Readable;) {
        woken = run.alarm().wait(question->isAnswered.descriptor(), std::chrono::hours(1));
        if (woken == Alarm::Rung) return {};
    }
    const auto grant = question->answer.get_future().get();
    if (!grant) return grant.error();
    PipeWireReader reader(run, *grant->pipeWire, grant->node, request.area);
    const auto result = reader.read([&] { return question->session.hasClosed(); });
    if (result || !question->session.wasStopped()) return result;
    forgetChoice(request.choice);
    refuse(request.choice);
    return captureError(CaptureFault::Refused, QStringLiteral("Sharing was stopped on the desktop."));
}

Result<PortalSession::Grant> PortalScreens::ask(PortalSession& session, PortalSession::Kind kind,
                                                const DisplayRequest& request) {
    if (std::lock_guard lock(mutex_); refused_.contains(request.choice)) return captureRefused();
    const auto grant = session.start(kind, request.showsCursor, storedToken(request.choice));
    if (grant) storeToken(request.choice, grant->restoreToken);
    if (isFault(grant.error(), CaptureFault::Refused)) refuse(request.choice);
    return grant;
}

void PortalScreens::refuse(const QString& choice) {
    std::lock_guard lock(mutex_);
    refused_.insert(choice);
}

Queue PortalScreens::queueFor(const QString& choice) {
    std::lock_guard lock(mutex_);
    Queue& queue = queues_[choice];
    if (!queue) queue = Queue(QStringLiteral("Screen cast request"));
    return queue;
}

} // namespace vela
