#include "app/launch/HYApplication.h"

#include "app/base/shell/diagnostics/DiagnosticsSetup.h"
#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/base/shell/diagnostics/NMDiagnostics.h"
#include "app/base/uikit/system/Reports.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Actions.h"
#include "platform/ui/Alert.h"
#include "platform/ui/WindowController.h"

#include <QAbstractScrollArea>
#include <QAbstractSpinBox>
#include <QFileOpenEvent>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QScopeGuard>
#include <QTextEdit>
#include <QWindow>

namespace vela {

namespace {

Exception described(const std::exception& thrown) {
    if (auto* exception = dynamic_cast<const Exception*>(&thrown)) return *exception;
    return Exception(QString::fromLatin1(typeid(thrown).name()), QString::fromLocal8Bit(thrown.what()));
}

void showException(const Exception& exception) {
    // A view that fails each time it is drawn must not bury the user in alerts.
    static bool isShown = false;
    static QStringList unwanted;
    if (isShown || unwanted.contains(exception.reason())) return;
    isShown = true;
    const auto over = qScopeGuard([] { isShown = false; });
    Alert alert(QObject::tr("An internal error occurred"),
                QObject::tr("velaCast goes on running. %1").arg(exception.reason()),
                {QObject::tr("OK"), QObject::tr("Report…")});
    alert.showsSuppressionButton = true;
    if (alert.runModal() == Alert::SecondButton) sendExceptionReport(exception);
    if (alert.isSuppressed) unwanted += exception.reason();
}

// A question or sheet keeps the keys to itself: menus and layers would act on what waits behind it.
bool isWithinModalWindow(const QWindow* window) {
    for (; window; window = window->transientParent())
        if (window->isModal()) return true;
    return false;
}

// Keys that move, erase or end what the user is typing. Fields pass some of them on although they have used them.
bool isPartOfTyping(const QKeyEvent& key) {
    const QWidget* view = Actions::focusedView();
    const bool isField = qobject_cast<const QLineEdit*>(view) || qobject_cast<const QAbstractSpinBox*>(view) ||
                         qobject_cast<const QPlainTextEdit*>(view);
    if (!isField || view->property("readOnly").toBool()) return false;
    if (key.key() == Qt::Key_Up || key.key() == Qt::Key_Down) return !(key.modifiers() & Qt::ControlModifier);
    static constexpr int editing[] = {Qt::Key_Return, Qt::Key_Enter, Qt::Key_Backspace, Qt::Key_Delete,
                                      Qt::Key_Left,   Qt::Key_Right, Qt::Key_Home,      Qt::Key_End};
    return std::ranges::count(editing, key.key());
}

// Whether menus and layers get the plain keys that the view leaves over: those of a list or of the window itself. What
// is typed on any other control, or in a list within a card, is meant for that one alone.
bool leavesPlainKeys(const QWidget* view) {
    if (!view || view->isWindow()) return true;
    const auto isList = [](const QWidget* each) { return qobject_cast<const QAbstractScrollArea*>(each) != nullptr; };
    if (!isList(view) || qobject_cast<const QPlainTextEdit*>(view) || qobject_cast<const QTextEdit*>(view))
        return false;
    while ((view = view->parentWidget()))
        if (isList(view)) return false;
    return true;
}

// The key as menus and layers get it, marked when it is held down. The display sends such a key as releases and presses
// of the same moment, and the toolkit marks only those that it finds together.
struct HeldKeys {
    quint32 code = 0;
    quint64 releasedAt = 0;

    void noteRelease(const QKeyEvent& key) {
        code = key.nativeScanCode();
        releasedAt = key.timestamp();
    }
    QKeyEvent marked(const QKeyEvent& key) const {
        const bool isHeld = code != 0 && key.nativeScanCode() == code && key.timestamp() == releasedAt;
        return QKeyEvent(key.type(), key.key(), key.modifiers(), key.nativeScanCode(), key.nativeVirtualKey(),
                         key.nativeModifiers(), key.text(), isHeld || key.isAutoRepeat(), quint16(key.count()));
    }
} heldKeys;

// A click beside a sheet or question gives the keyboard to a window that waits for the answer, and takes no keys.
void passKeyboardToQuestion() {
    const QWindow* focused = QGuiApplication::focusWindow();
    if (!focused) return;
    for (QWindow* question : QGuiApplication::topLevelWindows()) {
        const bool holdsAll = question == QGuiApplication::modalWindow() &&
                              question->modality() == Qt::ApplicationModal && !isWithinModalWindow(focused);
        if (question->isModal() && question->isVisible() && (holdsAll || focused->isAncestorOf(question)))
            return question->requestActivate();
    }
}

// The window used last, or the question that waits for an answer.
void bringToFront() {
    QWidget* window = QApplication::activeModalWidget();
    for (QWidget* each : existingWindowsInCurrentProcess())
        if (!window && each->isVisible()) window = each;
    if (!window) return;
    window->setWindowState(window->windowState() & ~Qt::WindowMinimized);
    window->raise();
    window->activateWindow();
}

} // namespace

HYApplication::HYApplication(int& argc, char** argv)
    : QApplication(argc, argv), firstInstance_(hasDisplay(), [this](const QStringList& filesAndUrls) {
          bringToFront();
          open(filesAndUrls);
      }) {
    connect(this, &QGuiApplication::focusWindowChanged, this, passKeyboardToQuestion, Qt::QueuedConnection);
    setReportListener({[](const QString& name, const QVariantMap& properties) {
                           HYDiagnostics::shared().reportEventWithName(name, properties);
                       },
                       [](const QString& message) { HYDiagnostics::shared().reportErrorWithMessage(message); }});
    Actions::setGuard([this](const QString& action, const ActionSender& sender, const Responder& target,
                             const std::function<void()>& perform) {
        const QString from = sender.object ? QString::fromLatin1(sender.object->metaObject()->className()) : "code";
        const auto* object = dynamic_cast<const Object*>(&target);
        NMDiagnostics::shared().recordBreadcrumb(
            QStringLiteral("%1 from %2 to %3").arg(action, from, object ? object->className() : "the application"));
        try {
            perform();
        } catch (const std::exception& thrown) {
            reportException(described(thrown));
        }
    });
}

HYApplication::~HYApplication() {
    Actions::setGuard({});
}

bool HYApplication::notify(QObject* receiver, QEvent* event) {
    try {
        if (event->type() == QEvent::KeyRelease && receiver->isWindowType())
            heldKeys.noteRelease(*static_cast<QKeyEvent*>(event));
        // The window system gives a key to the window, which passes it to the focused view and its owners.
        if (event->type() != QEvent::KeyPress || !receiver->isWindowType() || !keyHandler_ ||
            isWithinModalWindow(static_cast<QWindow*>(receiver)))
            return QApplication::notify(receiver, event);
        auto* key = static_cast<QKeyEvent*>(event);
        if (isPartOfTyping(*key)) return QApplication::notify(receiver, event);
        const bool isCommand = key->modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier) ||
                               (key->key() >= Qt::Key_F1 && key->key() <= Qt::Key_F35);
        if (isCommand && keyHandler_(heldKeys.marked(*key))) return true;
        const bool mayGoOn = !isCommand && leavesPlainKeys(Actions::focusedView());
        const bool delivered = QApplication::notify(receiver, event);
        if (mayGoOn && !event->isAccepted() && keyHandler_(heldKeys.marked(*key))) event->accept();
        return delivered;
    } catch (const std::exception& thrown) {
        reportException(described(thrown));
        return true; // it counts as delivered
    }
}

void HYApplication::reportException(const Exception& exception) {
    NMDiagnostics::shared().reportException(exception);
    dispatch_async_to_main_if_needed([exception] { showException(exception); });
}

// ---- Files and URLs from outside

bool HYApplication::event(QEvent* event) {
    if (event->type() == QEvent::Quit) {
        Q_EMIT quitRequested();
        return true;
    }
    if (event->type() != QEvent::FileOpen) return QApplication::event(event);
    auto* request = static_cast<QFileOpenEvent*>(event);
    open({request->file().isEmpty() ? request->url().toString() : request->file()});
    return true;
}

void HYApplication::open(const QStringList& filesAndUrls) {
    held_ += filesAndUrls;
    if (!isHolding_) resumeOpening();
}

void HYApplication::resumeOpening() {
    isHolding_ = false;
    while (!held_.isEmpty()) Q_EMIT openRequested(held_.takeFirst());
}

} // namespace vela
