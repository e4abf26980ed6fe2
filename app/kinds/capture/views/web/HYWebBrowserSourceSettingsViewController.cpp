#include "app/base/shell/help/HYHelpButton.h"
#include "app/base/uikit/controls/fields/HYObfuscatingTextField.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/capture/web/HYWebBrowserSource.h"
#include "app/kinds/capture/web/WebPageHost.h"
#include "app/window/sourcelist/HYSourceSettingsViewController.h"
#include "platform/ui/Views.h"

namespace vela {

// The address of a web source, and the way to its browser window.
class HYWebBrowserSourceSettingsViewController : public HYSourceSettingsViewController {
    Ref<HYWebBrowserSource> web() const { return source<HYWebBrowserSource>(); }

    void setup() override {
        HYSourceSettingsViewController::setup();
        addAction("openWebsitePanel:", [this](const ActionSender&) {
            urlTextField_->clearFocus();
            web()->openWebsitePanel();
        });
        addAction("useCurrentUrlAsStartUrlButtonClicked:",
                  [this](const ActionSender&) { web()->startWith(web()->pageHost()->address); });
        addAction("allowAddress:", [this](const ActionSender&) { web()->allowAddress(); });
    }

    QWidget* loadView() override {
        web()->updateWithDocument();
        browsing_ = web()->followBrowsing();
        urlTextField_ = new HYObfuscatingTextField;
        urlTextField_->setPlaceholderText("https://");
        urlTextField_->onCommand = [this](TextField::Command command) {
            if (command != TextField::Command::Return && command != TextField::Command::Escape) return false;
            web()->currentURL = QString(); // the start address is wanted, wherever the page has gone since
            web()->pageHost()->reloadURL();
            return false;
        };
        Form form(this, Form::Style::SourceCard);
        form.row("URL:", urlTextField_, "websiteURL");
        form.wide(new QWidget).addButton("Allow", "allowAddress:").shownIf("isHeldBack");
        form.button("Open Browser", "openWebsitePanel:");
        form.button("Use Current URL", "useCurrentUrlAsStartUrlButtonClicked:")
            .toolTip("Start with the page that is shown now");
        form.help(HYHelpButton::createWithHelpTopic("HYHTSourcesWebsite"));
        return form.view();
    }

    void cleanUp() override {
        HYSourceSettingsViewController::cleanUp();
        browsing_ = {};
        if (web()) web()->closeWebsitePanel();
    }

    TextField* urlTextField_ = nullptr;
    Token browsing_;
};

static const bool added = addView<HYWebBrowserSource, HYWebBrowserSourceSettingsViewController>();

} // namespace vela
