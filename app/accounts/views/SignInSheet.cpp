#include "app/accounts/views/SignInSheet.h"

#include "app/accounts/views/AccountControls.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/signin/PendingSignIn.h"
#include "platform/ui/Button.h"

#include <QDialog>
#include <QHBoxLayout>
#include <QPushButton>

namespace vela {

namespace {

// Return presses its main button; Escape and the close button cancel it.
class DialogController : public WindowController {
    QWidget* loadWindow() override {
        auto* dialog = new QDialog;
        QObject::connect(dialog, &QDialog::rejected, dialog, [this] { endSheet(SheetCancelled); });
        auto* column = new QVBoxLayout(dialog);
        column->setContentsMargins(0, 0, 0, 0);
        column->setSizeConstraint(QLayout::SetFixedSize);
        return dialog;
    }
    void windowWillClose() override { endSheet(SheetCancelled); }
};

} // namespace

SignInSheet::SignInSheet(const Ref<NMAccount>& account) : account_(account) {
    addAction("cancelButtonClicked:", [this](auto&) { dismiss(); });
    addAction("editFile:", [](auto&) { editWebServices(); });
    addAction("openHelpButtonClicked:",
              [this](auto&) { NMAccountManager::shared().openOnlineHelpFor(account_->serviceType()); });
}

QWidget* SignInSheet::loadView() {
    const bool isSetUp = account_->isServiceSetUp();
    signInButton_ = new QPushButton("Sign In");
    signInButton_->setObjectName("signInButtonClicked:");
    signInButton_->setDefault(true);
    signInButton_->setEnabled(false);
    QObject::connect(signInButton_, &QPushButton::clicked, signInButton_, [weak = weakOf(this)] {
        if (const auto self = weak.lock()) self->signInButtonClicked();
    });

    auto* buttons = new QWidget;
    auto* row = new QHBoxLayout(buttons);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(FormRow::gap);
    row->addWidget(symbolButton("Help", "openHelpButtonClicked:", "Help"));
    if (!isSetUp) row->addWidget(new Button("Edit File…", "editFile:"));
    row->addStretch();
    row->addWidget(progressIndicator_ = activityIndicator());
    row->addWidget(new Button("Cancel", "cancelButtonClicked:"));
    row->addWidget(signInButton_);

    Form form(this, Form::Style::Preferences);
    form.wide(new Label(account_->serviceName(), Font::Name));
    form.wide(text_ = selectableText());
    text_->setObjectName("description");
    if (isSetUp) addRows(form);
    form.gap();
    form.wide(buttons);
    isSetUp ? prepare() : text_->setText(setUpInstructions(account_->serviceType()));
    return form.view();
}

void SignInSheet::present(QWidget* parent) {
    window_ = make<DialogController>();
    window_->window()->setWindowTitle("Add Account");
    window_->window()->layout()->addWidget(view());
    signInButton_->setDefault(true); // now that it has a dialog
    signInButton_->setFocus();
    window_->beginSheet(parent, [weak = weakOf(this)](int) {
        if (const auto self = weak.lock()) self->didEnd();
    });
}

void SignInSheet::dismiss() {
    if (window_) window_->endSheet(WindowController::SheetCancelled);
}

} // namespace vela
