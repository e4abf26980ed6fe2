#include "app/kinds/streaming/views/HYStreamSubmissionViewController.h"

#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/streaming/services/HYStreamingService.h"
#include "libs/accounts/NMAccountManager.h"
#include "libs/accounts/web/WebServices.h"
#include "libs/networking/NMOnlineDefaults.h"
#include "platform/data/UserDefaults.h"
#include "platform/data/Values.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Desktop.h"

#include <QDialog>
#include <QVBoxLayout>

namespace vela {

namespace {

const QString dontShowAgainKey = QStringLiteral("HYShareStreamingWithNembaDontShowAgain");
const QString explanation = QStringLiteral(
    "velaCast can tell its maker where your streams can be watched, so that they can be listed publicly. The public "
    "URL is sent with each stream, together with the name and e-mail address of your account.");

class Sheet : public WindowController {
    QWidget* loadWindow() override {
        auto* dialog = new QDialog;
        dialog->setWindowTitle("Share Public URL");
        QObject::connect(dialog, &QDialog::rejected, dialog, [this] { endSheet(SheetCancelled); });
        auto* layout = new QVBoxLayout(dialog);
        layout->setContentsMargins(0, 0, 0, 0);
        layout->setSizeConstraint(QLayout::SetFixedSize);
        return dialog;
    }
    void windowWillClose() override { endSheet(SheetCancelled); }
};

} // namespace

HYStreamSubmissionViewController::HYStreamSubmissionViewController(const Ref<HYStreamingService>& service)
    : service_(service) {
    addAction("cancel:", [this](auto&) { dismiss(); });
    addAction("agreeToTermsAndConditions:", [this](auto&) {
        service_->submitPublicURL = true;
        dismiss();
    });
    addAction("openAccountsPreferences:", [this](auto&) {
        dismiss();
        selectPrefPane("HYPrefsAccounts");
    });
}

QWidget* HYStreamSubmissionViewController::loadView() {
    Form form(this, Form::Style::Preferences);
    form.bindTo(refOf(this)).wide(wrappingLabel(explanation));
    const auto& defaults = NMOnlineDefaults::sharedOnlineDefaults();
    if (const auto html = stringValue(defaults.objectForKey("HYSubmitStreamingURLDescriptionHTML"))) {
        QLabel* description = wrappingLabel(*html);
        description->setTextFormat(Qt::RichText);
        QObject::connect(description, &QLabel::linkActivated, [](const QString& link) {
            if (link.startsWith("https://")) openURL(QUrl(link));
        });
        form.wide(description);
    }
    const auto maker = NMWebServiceProvider::nembaConnect;
    if (NMAccountManager::shared().activeAccountsFor(maker)) {
        form.check("I accept the terms and conditions", "readTermAndConditions");
        FormRow& buttons = form.button("Cancel", "cancel:").addButton("Agree", "agreeToTermsAndConditions:");
        buttons.follow("readTermAndConditions",
                       [agree = buttons.control()](const QVariant& hasRead) { agree->setEnabled(hasRead.toBool()); });
    } else {
        form.wide(wrappingLabel("This needs a " + getStringKeyFor(maker) + " account."));
        form.button("Cancel", "cancel:").addButton("Show Accounts", "openAccountsPreferences:");
    }
    return form.view();
}

void HYStreamSubmissionViewController::present(QWidget* parent) {
    sheet_ = make<Sheet>();
    sheet_->window()->layout()->addWidget(view());
    sheet_->beginSheet(parent->window());
}

void HYStreamSubmissionViewController::dismiss() {
    if (sheet_) sheet_->endSheet(WindowController::SheetCancelled);
}

bool isStreamSharingSetUp() {
    return WebServices::shared().credentials(NMWebServiceProvider::nembaConnect).isComplete();
}

bool wantsStreamSharingReminder() {
    return isStreamSharingSetUp() && !UserDefaults::standard().boolValue(dontShowAgainKey);
}

void showStreamSharingReminder(std::function<void()> showLearnMore) {
    Alert alert("Broaden your audience", explanation, {"Not Now", "Learn More…"});
    alert.style = Alert::Informational;
    alert.showsSuppressionButton = true;
    // Nobody has asked for it, and the show may be on air: it takes neither the window nor the keyboard.
    alert.beginSheet(nullptr, [showLearnMore](int response, bool isSuppressed) {
        if (isSuppressed) UserDefaults::standard().setValue(dontShowAgainKey, true);
        if (response == Alert::SecondButton) showLearnMore();
    });
}

} // namespace vela
