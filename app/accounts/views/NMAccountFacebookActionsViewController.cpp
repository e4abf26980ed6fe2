#include "app/accounts/views/AccountControls.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "libs/accounts/kinds/NMFacebookAccount.h"
#include "libs/accounts/services/NMFacebookNetworkService.h"
#include "libs/networking/SupportAdvice.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

void showPermissionsStatus(const QString& report, const Error& error) {
    Alert alert("Facebook Permissions Status", {});
    alert.style = Alert::Informational;
    if (!report.isNull()) {
        alert.buttons.append("Copy to Clipboard");
        alert.accessoryView = selectableText(report);
    } else {
        alert.informativeText =
            error ? error.localizedDescription()
                  : "An unknown error has occurred." + supportAdvice(" If the problem persists, please contact %1.");
    }
    alert.beginSheet(nullptr, [report](int response, bool) {
        if (response == Alert::SecondButton) copyToClipboard(report);
    });
}

// Shows what the user has allowed the application to do.
class NMAccountFacebookActionsViewController : public ViewController {
public:
    explicit NMAccountFacebookActionsViewController(const Ref<NMFacebookAccount>& account) {
        addAction("checkPermissionsButtonClicked:", [account](auto&) {
            static_cast<NMFacebookNetworkService&>(*account->networkService())
                .checkPermissions([](const QString& report, const Error& error) {
                    Queue::main().async([report, error] { showPermissionsStatus(report, error); });
                });
        });
    }

private:
    QWidget* loadView() override {
        Form form(this, Form::Style::Embedded);
        form.button("Check Permissions", "checkPermissionsButtonClicked:");
        return form.view();
    }
};

const bool added = addView<NMFacebookAccount, NMAccountFacebookActionsViewController>();

} // namespace

} // namespace vela
