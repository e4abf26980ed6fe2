#include "app/kinds/ndi/views/NMMNDISettingsWindowController.h"

#include "app/base/shell/MenuEntries.h"
#include "app/base/shell/windows/SharedWindows.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/devices/HYDeviceManager.h"
#include "app/kinds/ndi/NMMNDISettings.h"
#include "app/kinds/ndi/NMMNDISourceManager.h"
#include "app/kinds/ndi/views/NDIViews.h"
#include "app/kinds/ndi/views/NMMNDISettingsViewController.h"
#include "libs/ndi/NDIInformation.h"
#include "platform/ui/Desktop.h"

#include <QTabWidget>
#include <QTableWidget>
#include <QVBoxLayout>

namespace vela {

namespace {

class NMMNDISourceDiscoveryViewController : public ViewController {
public:
    NMMNDISourceDiscoveryViewController() {
        title = QStringLiteral("Sources");
        addAction("copy:", [this](auto&) {
            if (const int row = tableView_->currentRow(); row >= 0) copyToClipboard(rows_[row].join(' '));
        });
    }

private:
    QWidget* loadView() override { return tableView_ = makeTextTable({"Name", "Address"}); }

    void viewWillAppear() override {
        const auto manager = HYDeviceManager::sharedDeviceManager().discovery<NMMNDISourceManager>();
        if (!manager) return;
        const auto update = [this, &sources = manager->ndiSources](const Change&) {
            rows_.clear();
            for (const auto& device : sources()) rows_.append({device->source->name(), device->source->IPAddress()});
            std::ranges::sort(rows_, std::less());
            fillTextTable(tableView_, rows_);
        };
        token_ = manager->ndiSources.observe(this, update, Initial);
    }

    void viewDidDisappear() override { token_.reset(); }

    QTableWidget* tableView_ = nullptr;
    QList<QStringList> rows_;
    Token token_;
};

// Each page gets the window back in the size in which it was left.
class NMMNDITabViewController : public ViewController {
    QWidget* loadView() override {
        using List = NMMNDISettingsViewController;
        const Ref<ViewController> pages[] = {
            make<NMMNDISourceDiscoveryViewController>(), make<List>("Network", NMMNDISettingsExtraIPsKey),
            make<List>("Receive Groups", NMMNDISettingsReceiveGroupsKey, "includePublicReceiveGroup"),
            make<List>("Send Groups", NMMNDISettingsSendGroupsKey, "includePublicSendGroup")};
        auto* tabs = new QTabWidget;
        for (const auto& page : pages) {
            page->representedObject = representedObject();
            addChild(page);
            tabs->addTab(page->view(), page->title);
        }
        QObject::connect(tabs, &QTabWidget::currentChanged, [this, tabs](int index) {
            tabViewSizes_[std::exchange(shownPage_, index)] = tabs->window()->size();
            if (tabViewSizes_.contains(index)) tabs->window()->resize(tabViewSizes_[index]);
        });
        auto* view = new QWidget;
        auto* column = new QVBoxLayout(view);
        column->setContentsMargins(Form::margin, Form::rowSpacing, Form::margin, Form::margin);
        column->addWidget(versionLabel());
        column->addWidget(tabs, 1);
        return view;
    }

    static QWidget* versionLabel() {
        auto* label = new Label(NDIInformation::NDIIsAvailable() ? "NDI® Version: " + NDIInformation::APIShortVersion()
                                                                 : NDIInformation::unavailableReason(),
                                Font::Note, Tone::Secondary);
        label->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
        return label;
    }

    QMap<int, QSize> tabViewSizes_;
    int shownPage_ = 0;
};

const bool added = addApplicationAction("showNDISettings:", [](const ActionSender&) {
    showWindowOf(NMMNDISettingsWindowController::sharedWindowController());
});

} // namespace

NMMNDISettingsWindowController& NMMNDISettingsWindowController::sharedWindowController() {
    static auto& controller = *new Ref<NMMNDISettingsWindowController>(make<NMMNDISettingsWindowController>());
    return *controller;
}

void NMMNDISettingsWindowController::windowDidLoad() {
    const auto pages = make<NMMNDITabViewController>();
    pages->representedObject = refOf(&NMMNDISettings::sharedSettings());
    setContentController(pages);
    window()->setWindowTitle("NDI® Settings");
    window()->setAttribute(Qt::WA_QuitOnClose, false);
    window()->resize(Form::preferencesWidth, 380);
    setFrameAutosaveName("NMMNDISettingsWindowFrameAutosaveName");
}

} // namespace vela
