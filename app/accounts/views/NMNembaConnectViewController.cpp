#include "views/NMNembaConnectViewController.h"

#include "accounts/NMAccountManager.h"
#include "controls/kit/Form.h"
#include "controls/kit/HeaderStrip.h"
#include "threads/Queue.h"
#include "ui/Button.h"
#include "ui/Popover.h"
#include "web/WebEngine.h"

#include <QVBoxLayout>

namespace vela {

namespace {

constexpr QSize pageSize(420, 620);
constexpr auto provider = NMWebServiceProvider::nembaConnect;

} // namespace

NMNembaConnectViewController::NMNembaConnectViewController() {
    addAction("loginButtonClicked:", [this](const ActionSender& sender) { loginButtonClicked(sender.as<QWidget>()); });
    addAction("cancelButtonClicked:", [this](auto&) {
        if (dismiss) dismiss();
    });
    addAction("helpButtonClicked:", [](auto&) { NMAccountManager::shared().openOnlineHelpFor(provider); });
}

NMNembaConnectViewController::~NMNembaConnectViewController() {
    closeLoginPopover();
}

QWidget* NMNembaConnectViewController::loadView() {
    Form form(this, Form::Style::Preferences);
    form.row(getStringKeyFor(provider) + ':')
        .addButton("Sign In", "loginButtonClicked:")
        .addButton("Cancel", "cancelButtonClicked:");
    if (isHelpButtonAvailable) form.help(symbolButton("Help", "helpButtonClicked:", "Help"));
    return form.view();
}

void NMNembaConnectViewController::loginButtonClicked(QWidget* button) {
    closeLoginPopover();
    WebEngine* engine = WebEngine::shared();
    if (!engine) return;
    loginPage_ = engine->makePage({.isPrivate = true});
    loginPage_->onNavigation = [this](const QUrl& address, bool) { return !handleRedirect(address); };
    loginPage_->onNewWindow = [this](std::unique_ptr<WebPage> page) {
        showCredentialsVerificationWindow(std::move(page));
    };
    if (loginUrl.isValid()) loginPage_->load(loginUrl);

    const auto content = make<ViewController>();
    (new QVBoxLayout(content->view()))->addWidget(loginPage_->view());
    content->setPreferredContentSize(pageSize);
    loginPopover_ = make<Popover>(content, Popover::Behavior::SemiTransient);
    loginPopover_->onClose = [this] {
        verificationPage_.reset();
        loginPage_.reset();
    };
    loginPopover_->show(button, Popover::Edge::Bottom);
}

bool NMNembaConnectViewController::handleRedirect(const QUrl& address) {
    const auto code = codeOfRedirect(address, provider);
    if (!code) return false;
    Queue::main().async([weak = weakOf(this), code] {
        const auto self = weak.lock();
        if (!self) return;
        self->closeLoginPopover();
        if (code->isEmpty()) return;
        if (self->delegate) self->delegate(*code);
        if (self->dismiss) self->dismiss();
    });
    return true;
}

void NMNembaConnectViewController::showCredentialsVerificationWindow(std::unique_ptr<WebPage> page) {
    verificationPage_ = std::move(page);
    QWidget* window = verificationPage_->view();
    window->setWindowFlag(Qt::Window);
    window->setGeometry({view()->mapToGlobal(QPoint(15, 0)), pageSize});
    window->show();
    verificationPage_->onCloseRequest = [window] { window->hide(); };
}

void NMNembaConnectViewController::closeLoginPopover() {
    if (const auto popover = std::exchange(loginPopover_, {})) popover->close();
}

} // namespace vela
