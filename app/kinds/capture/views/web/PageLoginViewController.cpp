#include "app/kinds/capture/views/web/PageLoginViewController.h"

#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/capture/web/WebPageHost.h"
#include "platform/ui/TextField.h"

namespace vela {

void PageLoginViewController::setup() {
    ViewController::setup();
    representedObject = host_.lock();
    addAction("signIn:", [this](const ActionSender&) { signIn(); });
}

QWidget* PageLoginViewController::loadView() {
    const auto makeField = [this](const QString& name) {
        auto* field = new TextField;
        field->setObjectName(name);
        field->onCommand = [this](TextField::Command command) {
            if (command != TextField::Command::Return) return false;
            signIn();
            return true;
        };
        return field;
    };
    name_ = makeField("loginName");
    password_ = makeField("loginPassword");
    password_->setEchoMode(QLineEdit::Password);
    Form form(this);
    form.value("Sign in to:", "loginServer");
    form.row("Name:", name_);
    form.row("Password:", password_).addButton("Sign In", "signIn:");
    return form.view();
}

void PageLoginViewController::viewDidAppear() {
    (name_->text().isEmpty() ? name_ : password_)->setFocus(); // the latter after a wrong one
}

void PageLoginViewController::signIn() {
    const auto host = host_.lock();
    if (!host || name_->text().isEmpty()) return name_->setFocus();
    host->signIn({name_->text(), password_->text()});
    password_->clear();
}

} // namespace vela
