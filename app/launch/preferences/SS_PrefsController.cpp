#include "app/launch/preferences/SS_PrefsController.h"

#include "app/base/shell/MenuEntries.h"
#include "app/base/shell/windows/SharedWindows.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Toolbar.h"

#include <QApplication>
#include <QButtonGroup>
#include <QMenuBar>
#include <QScreen>
#include <QToolButton>
#include <QVBoxLayout>

namespace vela {

namespace {

// On a later turn: the window may be the one whose menu was used.
const bool added = [] {
    addMenuEntry({"velaCast", 20, "Preferences…", "openPreferenceWindow:", "Ctrl+,"}, [](const ActionSender&) {
        Queue::main().async([] { SS_PrefsController::shared().openPreferenceWindow(); });
    });
    addApplicationAction("selectPrefPane:", [](const ActionSender& sender) {
        Queue::main().async(
            [pane = sender.representedObject.toString()] { SS_PrefsController::shared().selectPane(pane); });
    });
    addApplicationAction("openPreferencesWindowWithAccountsPane:", [](const ActionSender&) {
        if (!SS_PrefsController::shared().isVisible()) selectPrefPane("HYPrefsAccounts");
    });
    return true;
}();

bool isDebugPane(const Ref<SS_PreferencePaneProtocol>& pane) {
    return pane->paneID() == u"HYPrefsDebug";
}

QToolButton* makeButton(const SS_PreferencePaneProtocol& pane) {
    auto* button = new QToolButton;
    button->setObjectName(pane.paneID());
    button->setText(pane.paneName());
    button->setToolTip(pane.paneToolTip());
    button->setIcon(pane.paneIcon());
    auto iconChanges = std::make_shared<Token>(
        NotificationCenter::shared().observe(&pane, SS_PreferencePaneIconDidChangeNotification, &pane,
                                             [button, &pane](Notification&) { button->setIcon(pane.paneIcon()); }));
    QObject::connect(button, &QObject::destroyed, [iconChanges] { iconChanges->reset(); });
    button->setIconSize({28, 28});
    button->setToolButtonStyle(Qt::ToolButtonTextUnderIcon);
    button->setCheckable(true);
    button->setAutoRaise(true);
    button->setFocusPolicy(Qt::TabFocus);
    return button;
}

} // namespace

SS_PrefsController& SS_PrefsController::shared() {
    static auto& controller = *new Ref<SS_PrefsController>(make<SS_PrefsController>());
    return *controller;
}

QWidget* SS_PrefsController::loadWindow() {
    auto* window = new QWidget;
    auto* column = new QVBoxLayout(window);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->setSizeConstraint(QLayout::SetFixedSize);
    auto* toolbar = new Toolbar;
    auto* buttons = new QButtonGroup(toolbar);
    for (const auto& pane : panes_) {
        QToolButton* button = makeButton(*pane);
        buttons->addButton(button);
        toolbar->addItem(button);
        QObject::connect(button, &QToolButton::clicked, window, [this, pane] { show(pane); });
    }
    toolbar->addFlexibleSpace();
    column->addWidget(toolbar);
    // The toolbar may be wider than a pane, whose height must be that for its own width.
    paneRow_ = new QHBoxLayout;
    paneRow_->addStretch();
    paneRow_->addStretch();
    column->addLayout(paneRow_);
    return window;
}

void SS_PrefsController::openPreferenceWindow(bool forceDebugPrefs) {
    const bool showsDebug = forceDebugPrefs || UserDefaults::standard().boolValue("Debug") ||
                            QApplication::queryKeyboardModifiers().testFlag(Qt::ShiftModifier);
    if (isVisible() && showsDebug == std::any_of(panes_.begin(), panes_.end(), isDebugPane)) return showWindowOf(*this);
    if (isWindowLoaded()) delete window();
    shown_.reset();
    panes_ = preferencePanes();
    if (!showsDebug) panes_.removeIf(isDebugPane);
    show(panes_.value(0));
    window()->adjustSize();
    showWindowOf(*this);
}

void SS_PrefsController::selectPane(const QString& paneID) {
    openPreferenceWindow(paneID == u"HYPrefsDebug" || (isVisible() && selectedPane() == u"HYPrefsDebug"));
    for (const auto& pane : panes_)
        if (pane->paneID() == paneID) show(pane);
}

void SS_PrefsController::show(const Ref<SS_PreferencePaneProtocol>& pane) {
    QWidget* window = this->window();
    if (!pane || pane == shown_) return;
    if (shown_) {
        paneRow_->removeWidget(shown_->paneView());
        shown_->paneView()->hide();
    }
    shown_ = pane;
    const bool fillsWidth = pane->paneView()->sizePolicy().horizontalPolicy() == QSizePolicy::Expanding;
    paneRow_->insertWidget(1, pane->paneView(), fillsWidth);
    pane->paneView()->show();
    window->setWindowTitle(pane->paneName());
    auto* button = window->findChild<QToolButton*>(pane->paneID());
    if (!button) return;
    button->setChecked(true);
    QWidget* focused = window->focusWidget();
    if (!focused || qobject_cast<QToolButton*>(focused)) button->setFocus(); // not on another pane's
}

} // namespace vela
