#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/panes/HYHeightCollapsibleViewController.h"
#include "app/kinds/writers/uploader/HYFileUploaderServiceLocalFolder.h"
#include "app/kinds/writers/uploader/HYFileUploaderServiceServer.h"
#include "app/kinds/writers/uploader/HYFileUploaderServiceVimeo.h"
#include "app/kinds/writers/uploader/HYFileUploaderSettings.h"
#include "app/window/outputlist/OutputForm.h"
#include "libs/accounts/AccountChanges.h"
#include "libs/accounts/NMAccountManager.h"
#include "platform/data/UserDefaults.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

constexpr int accountsTag = 4242;

// What an item of the menu stands for.
QVariant choice(const QString& identifier, const QString& accountUUID = {}) {
    return QStringList{identifier, accountUUID};
}

class HYFileUploaderSettingsViewController : public HYHeightCollapsibleViewController {
public:
    explicit HYFileUploaderSettingsViewController(const Ref<HYFileUploaderSettings>& settings) : settings_(settings) {
        addAction("selectUploadService:", [this](const ActionSender& item) { selectUploadService(item); });
        addAction("showFileInFinder:", [this](auto&) {
            if (!revealFiles({settings_->lastRecordingURL().toLocalFile()})) beep();
        });
    }

private:
    QWidget* loadView() override {
        servicePopUp_ = new PopUpButton;
        servicePopUp_->setObjectName("uploadService");
        servicePopUp_->setAction("selectUploadService:", this);
        auto* path = new Label;
        path->setElideMode(Qt::ElideMiddle);

        Form form(this);
        FormRow& service = form.row("Service:", servicePopUp_);
        form.wide(serviceView_ = new QWidget);
        form.gap();
        form.row("Last recording:", path)
            .addButton("Show", "showFileInFinder:")
            .noteFrom("lastRecordingFileSizeString")
            .follow("lastRecordingURLoutput", [path](const QVariant& value) {
                path->setText(value.toString().isEmpty() ? "None yet" : value.toString());
            });
        form.row({}, new Label("The upload is complete.", Font::Note, Tone::Secondary)).shownIf("uploadSucceeded");
        addShowOptions(form);
        form.help(helpButton("HYHTFileUploaderSettings"));
        service.follow("uploadService", [this](const QVariant&) { updateServiceSettingsView(); });
        accountChanges_ = observeAccountChanges(this, [this] { updateServiceSelectionMenu(); });
        return form.view();
    }

    void updateServiceSelectionMenu() {
        const auto service = settings_->uploadService();
        const QString current = service ? service->serviceTypeIdentifier() : QString();
        PopUpButton& popUp = *servicePopUp_;
        popUp.clear();
        const auto addIfWanted = [&](const char* title, const QString& identifier, const char* userDefault) {
            if (identifier == current || UserDefaults::standard().boolValue(userDefault))
                popUp.addItem(title, choice(identifier));
        };
        addIfWanted("sftp", HYFileUploaderServiceSftp::identifier, "HYFileUploaderOutputDestinationEnableSFTPUpload");
        addIfWanted("scp", HYFileUploaderServiceScp::identifier, "HYFileUploaderOutputDestinationEnableSCPUpload");
        popUp.addItem("rsync via ssh", choice(HYFileUploaderServiceRsync::identifier));
        popUp.addItem("Local Folder", choice(HYFileUploaderServiceLocalFolder::identifier));
        popUp.addSeparatorItem();
        const auto accounts = NMAccountManager::shared().accountsFor(NMWebServiceProvider::vimeo);
        for (const auto& account : accounts)
            popUp.addItem(account->serviceName() + " - " + account->userName(),
                          choice(HYFileUploaderServiceVimeo::identifier, account->uuidString()));
        if (accounts.isEmpty()) popUp.addItem("Set Up Vimeo Accounts in Preferences…", {}, accountsTag);

        const auto vimeo = std::dynamic_pointer_cast<HYFileUploaderServiceVimeo>(service);
        const auto account = vimeo ? vimeo->vimeoAccount() : nullptr;
        if (!popUp.selectItemWithRepresentedObject(choice(current, account ? account->uuidString() : QString())))
            popUp.setCurrentIndex(-1);
    }

    void updateServiceSettingsView() {
        updateServiceSelectionMenu();
        removeAllChildren();
        if (const auto service = settings_->uploadService()) addChild(viewFor(service), serviceView_);
    }

    void selectUploadService(const ActionSender& item) {
        if (item.tag == accountsTag) selectPrefPane("HYPrefsAccounts");
        if (const QStringList chosen = item.representedObject.toStringList(); !chosen.isEmpty())
            settings_->updateUploadServiceWithServiceIdentifier(chosen[0], chosen[1]);
        updateServiceSelectionMenu();
    }

    const Ref<HYFileUploaderSettings> settings_;
    PopUpButton* servicePopUp_ = nullptr;
    QWidget* serviceView_ = nullptr;
    std::vector<Token> accountChanges_;
};

const bool added = addView<HYFileUploaderSettings, HYFileUploaderSettingsViewController>();

} // namespace

} // namespace vela
