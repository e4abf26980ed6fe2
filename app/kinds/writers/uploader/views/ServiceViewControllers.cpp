#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/writers/uploader/HYFileUploaderServiceLocalFolder.h"
#include "app/kinds/writers/uploader/HYFileUploaderServiceServer.h"
#include "app/kinds/writers/uploader/HYFileUploaderServiceVimeo.h"
#include "platform/data/Files.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/Views.h"

#include <QLineEdit>

// What each service adds to the settings of an uploader.

namespace vela {

namespace {

class HYFileUploaderServerViewController : public ViewController {
    QWidget* loadView() override {
        Form form(this, Form::Style::Embedded);
        form.text("Host:", "serverHost");
        form.text("User name:", "serverUserName");
        form.text("Folder:", "serverFolderPath")
            .note("The server has to be among your known SSH hosts, and to accept one of your keys.");
        return form.view();
    }
};

class HYFileUploaderLocalFolderViewController : public ViewController {
public:
    explicit HYFileUploaderLocalFolderViewController(const Ref<HYFileUploaderServiceLocalFolder>& service)
        : service_(service) {
        addAction("showFolderInFinder:", [this](auto&) { service_->showFolderInFinder(); });
        addAction("chooseFolderLocation:", [this](auto&) { chooseFolderLocation(); });
    }

private:
    QWidget* loadView() override {
        Form form(this, Form::Style::Embedded);
        form.text("Folder:", "folderPath");
        form.button("Choose…", "chooseFolderLocation:").addButton("Show", "showFolderInFinder:");
        form.choiceOf("Recording:", "copyFile", {{"Move to the folder", false}, {"Copy to the folder", true}});
        return form.view();
    }

    void chooseFolderLocation() {
        OpenPanel panel;
        panel.title = "Choose a desstination location";
        panel.prompt = "Choose";
        panel.folder = pathWithoutTilde(service_->folderPath);
        panel.canChooseFiles = false;
        panel.canChooseDirectories = true;
        panel.begin(view()->window(), [service = service_](const QStringList& chosen) {
            if (!chosen.isEmpty()) service->folderPath = pathWithTilde(chosen.first());
        });
    }

    const Ref<HYFileUploaderServiceLocalFolder> service_;
};

class HYFileUploaderVimeoViewController : public ViewController {
public:
    explicit HYFileUploaderVimeoViewController(const Ref<HYFileUploaderServiceVimeo>& service) {
        addAction("openViewLinkInBrowser:", [service](auto&) { service->openViewLinkInBrowser(); });
        addAction("copyViewLinkToPasteboard:", [service](auto&) { service->copyViewLinkToPasteboard(); });
    }

private:
    QWidget* loadView() override {
        Form form(this, Form::Style::Embedded);
        form.text("Title:", "videoTitle", "Name of the file");
        form.text("Description:", "videoDescription");
        form.choice("Visible to:", "listingOption",
                    {"As the account says", "Anybody", "People with the link", "Only me", "People with the password"});
        form.text("Password:", "videoPassword")
            .shownIf("!isPasswordFieldHidden")
            .control<QLineEdit>()
            ->setEchoMode(QLineEdit::Password);
        form.choice("Downloads:", "downloadOption", {"As the account says", "Allowed", "Not allowed"});
        form.value("Link:", "viewLink")
            .addButton("Open", "openViewLinkInBrowser:")
            .addButton("Copy", "copyViewLinkToPasteboard:");
        return form.view();
    }
};

const bool added = addView<HYFileUploaderServiceServer, HYFileUploaderServerViewController>() &&
                   addView<HYFileUploaderServiceLocalFolder, HYFileUploaderLocalFolderViewController>() &&
                   addView<HYFileUploaderServiceVimeo, HYFileUploaderVimeoViewController>();

} // namespace

} // namespace vela
