#include "platform/capture/portal/PortalScreens.h"

#include "platform/capture/ScreenCapturing.h"
#include "platform/capture/portal/PipeWireReader.h"
#include "platform/capture/portal/SessionLock.h"
#include "platform/data/UserDefaults.h"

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

void updateToken(const QString& choice, const QString& token) {
    UserDefaults::standard().updateValue(TokensKey, [&](const QVariant& stored) {
        QVariantMap tokens = stored.toMap();
        if (token.isEmpty())
            tokens.remove(choice);
        else
            tokens[choice] = token;
        return tokens;
    });
}

Error desktopLocked() {
    return captureError(CaptureFault::Missing, QStringLiteral("The desktop is locked."));
}

// A desktop that is locked ends what it shares, and says that it is locked at the same time.
bool hasLocked(const CaptureRun& run) {
    return isSessionLocked() || (run.alarm().wait(-1, Seconds(0.5)) != Alarm::Rung && isSessionLocked());
}

} // namespace

// A dialog that is still open stays: its answer no longer counts. It may lie hidden behind other windows.
void PortalScreens::forgetChoice(const QString& choice) {
    std::lock_guard lock(mutex_);
    choices_.remove(choice);
    updateToken(choice, {});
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
    if (isSessionLocked()) return desktopLocked(); // it would refuse, or show its dialog afterwards
    const auto question = std::make_shared<Question>();
    const auto choice = choiceNamed(request.choice);
    choice->queue.async([this, self = shared_from_this(), weak = std::weak_ptr(question), kind,
                         showsCursor = request.showsCursor, choice] {
        const auto wanted = weak.lock();
        if (!wanted) return;
        wanted->answer.set_value(ask(wanted->session, kind, showsCursor, choice));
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
    if (hasLocked(run)) return desktopLocked();
    storeToken(choice, {});
    choice->isRefused = true;
    return captureError(CaptureFault::Refused, QStringLiteral("Sharing was stopped on the desktop."));
}

Result<PortalSession::Grant> PortalScreens::ask(PortalSession& session, PortalSession::Kind kind, bool showsCursor,
                                                const ChoiceRef& choice) {
    if (choice->isRefused) return captureRefused();
    const auto grant = session.start(kind, showsCursor, storedToken(choice->name));
    if (grant) storeToken(choice, grant->restoreToken);
    if (isFault(grant.error(), CaptureFault::Refused)) choice->isRefused = true;
    return grant;
}

PortalScreens::ChoiceRef PortalScreens::choiceNamed(const QString& name) {
    std::lock_guard lock(mutex_);
    ChoiceRef& choice = choices_[name];
    if (!choice) choice = std::make_shared<Choice>(name);
    return choice;
}

void PortalScreens::storeToken(const ChoiceRef& choice, const QString& token) {
    std::lock_guard lock(mutex_);
    if (choices_.value(choice->name) == choice) updateToken(choice->name, token);
}

} // namespace vela
