#pragma once

#include "app/base/uikit/controls/menus/KeyRoute.h"
#include "app/launch/FirstInstance.h"
#include "platform/object/Result.h"

#include <QApplication>
#include <functional>

class QKeyEvent;

namespace vela {

// The application object. An exception that leaves an event or an action is reported and shown, and the event loop goes
// on. Each action that the user triggers leaves a breadcrumb.
class HYApplication : public QApplication {
    Q_OBJECT
public:
    HYApplication(int& argc, char** argv);
    ~HYApplication() override;

    bool notify(QObject* receiver, QEvent* event) override;
    bool eventFilter(QObject* receiver, QEvent* event) override;
    // From any thread; the alert comes up on the main one.
    void reportException(const Exception& exception);

    // Gets the keys whose route leads through the menu or to shows, and answers whether somebody there took them.
    void setKeyHandler(std::function<bool(const QKeyEvent&, KeyRoute)> handler) { keyHandler_ = std::move(handler); }

    // What later instances were asked to open comes by `openRequested`.
    FirstInstance& firstInstance() { return firstInstance_; }

Q_SIGNALS:
    // From the desktop, the command line or a second start. Held back until `resumeOpening`.
    void openRequested(const QString& fileOrUrl);
    // The session ends.
    void quitRequested();

public:
    void open(const QStringList& filesAndUrls);
    // How often that was asked for; also by who only starts the program once more.
    int requests() const { return requests_; }
    void resumeOpening();

protected:
    bool event(QEvent* event) override;

private:
    bool carry(QKeyEvent& key, QWindow* window);

    FirstInstance firstInstance_;
    std::function<bool(const QKeyEvent&, KeyRoute)> keyHandler_;
    QStringList held_;
    bool isHolding_ = true;
    int requests_ = 0;
};

} // namespace vela
