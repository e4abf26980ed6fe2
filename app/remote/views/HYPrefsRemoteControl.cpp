#include "app/remote/views/HYPrefsRemoteControl.h"

#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/UnlockRow.h"
#include "app/remote/HYHTTPSecurityProvider.h"
#include "app/remote/HYHTTPServer.h"
#include "app/remote/views/HYPrefsRemoteControlPasswordPopover.h"
#include "app/window/outputlist/OutputForm.h"
#include "platform/ui/Popover.h"
#include "platform/ui/TextField.h"

#include <QCheckBox>

namespace vela {

static const bool added = addPreferencePane<HYPrefsRemoteControl>();

HYPrefsRemoteControl::HYPrefsRemoteControl() : HYPrefsRemoteControl(refOf(&HYHTTPServer::shared())) {}

HYPrefsRemoteControl::HYPrefsRemoteControl(const Ref<HYHTTPServer>& server)
    : SS_PreferencePaneProtocol("Remote Control", "Configure Remote Control Access", "PreferencesRemoteIcon"),
      httpServer_(server) {
    addAction("openInBrowser:", [this](const ActionSender&) {
        if (httpServer_->isRunning) HYHTTPServer::openInBrowser(httpServer_->baseURL());
    });
    addAction("showPassword:", [this](const ActionSender& sender) {
        const bool isHidden = passwordField->echoMode() == QLineEdit::Password;
        passwordField->setEchoMode(isHidden ? QLineEdit::Normal : QLineEdit::Password);
        if (auto* button = sender.as<QAbstractButton>()) button->setText(isHidden ? "Hide" : "Show");
    });
    addAction("showPasswordPopover:",
              [this](const ActionSender& sender) { showPasswordPopover(sender.as<QWidget>()); });
}

QWidget* HYPrefsRemoteControl::loadView() {
    auto& security = HYHTTPSecurityProvider::shared();
    checkbox = new QCheckBox("Allow remote control over HTTP");
    QObject::connect(checkbox, &QCheckBox::clicked, checkbox, [this] { serverEnabledChanged(); });
    passwordField = new TextField;
    passwordField->setEchoMode(QLineEdit::Password);
    QObject::connect(passwordField, &QLineEdit::textEdited, passwordField,
                     [&security](const QString& text) { security.password = text; });
    serverDetails = wrappingLabel({}, Font::Text, Tone::Primary);
    serverDetails->setTextInteractionFlags(Qt::TextSelectableByMouse);

    Form form(this, Form::Style::Preferences);
    form.bindTo(refOf(&security));
    form.row({}, checkbox).note("For browsers, scripts and AI agents.");
    FormRow& password = form.row("Password:", passwordField)
                            .addButton("Show", "showPassword:")
                            .addButton("Digest…", "showPasswordPopover:");
    password.note("It can be changed only while remote control is off.");
    addUnlockRow(form, "The password can't be read or stored.", "storageFailure");
    form.row({}, wrappingLabel(
                     "There is no password. Everybody in your network can control your shows, see your cameras and "
                     "screens, and open films and pictures on this computer.",
                     Font::Note, Tone::Primary))
        .shownIf("isOpen");
    password.follow("password", [field = passwordField](const QVariant& value) {
        if (field->text() != value.toString()) field->setText(value.toString());
    });
    password.follow("storageFailure", [weak = weakOf(this)](const QVariant&) {
        if (const auto self = weak.lock(); self && self->passwordLabel) self->updateUI();
    });
    passwordLabel = password.label();
    form.gap();
    FormRow& status = form.bindTo(httpServer_).row({}, serverDetails).errorFrom("trouble");
    for (const char* key : {"isRunning", "baseIP"})
        status.follow(key, [weak = weakOf(this)](const QVariant&) {
            if (const auto self = weak.lock()) self->updateUI();
        });
    form.button("Open in Browser", "openInBrowser:").enabledIf("isRunning");
    form.help(helpButton("HYHTRemoteControls"));
    return form.view();
}

// The box stays mixed when the server is to run but cannot.
void HYPrefsRemoteControl::serverEnabledChanged() {
    checkbox->setCheckState(Qt::PartiallyChecked);
    httpServer_->setEnabled(!httpServer_->isEnabled());
    if (httpServer_->isRunning == httpServer_->isEnabled()) updateUI();
}

void HYPrefsRemoteControl::showPasswordPopover(QWidget* button) {
    passwordPopover = make<Popover>(make<HYPrefsRemoteControlPasswordPopover>());
    passwordPopover->show(button, Popover::Edge::Bottom);
}

void HYPrefsRemoteControl::updateUI() {
    const bool isRunning = httpServer_->isRunning;
    checkbox->setCheckState(isRunning ? Qt::Checked : Qt::Unchecked);
    checkbox->setTristate(false);
    if (isRunning) passwordField->clearFocus();
    passwordLabel->setEnabled(!isRunning);
    passwordField->setEnabled(!isRunning);
    const bool isUnknown(HYHTTPSecurityProvider::shared().storageFailure());
    passwordField->setPlaceholderText(isUnknown ? "" : isRunning ? "no password set" : "optional");
    setServerDetails();
}

void HYPrefsRemoteControl::setServerDetails() {
    serverDetails->setText(httpServer_->isRunning ? "Server running on:\n" + httpServer_->baseURL().toString() + '\n' +
                                                        httpServer_->baseIP()
                                                  : QStringLiteral("Server stopped"));
}

} // namespace vela
