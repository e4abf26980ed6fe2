#include "HYLayerRepositoryViewController.h"

#include "app/base/shell/help/HYHelpManager.h"
#include "app/base/shell/packages/RemoteResourcesJob.h"
#include "app/base/uikit/controls/kit/Picker.h"
#include "app/base/uikit/controls/panes/HYUserInfoViewController.h"
#include "app/base/uikit/system/Reports.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/templates/HYLayerTemplateRepository.h"
#include "app/core/show/Show.h"
#include "app/core/show/WhereToLook.h"
#include "app/window/layerstack/LayerPicture.h"
#include "app/window/layerstack/ViewCommands.h"
#include "libs/networking/NMOnlineDefaults.h"
#include "platform/data/Bundle.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Button.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/Popover.h"

#include <QFileInfo>
#include <QListWidget>

namespace vela {

namespace {

using Self = HYLayerRepositoryViewController;

HYLayerTemplateRepository& repository() {
    return HYLayerTemplateRepository::sharedLayerTemplateRepository();
}

Ref<HYLayerTemplate> templateOf(const PickerItem& item) {
    return fromVariant<Ref<HYLayerTemplate>>(item.value).value_or(nullptr);
}

QString localized(const char* key, const char* otherwise) {
    return Bundle::main().localizedString(key, otherwise, "Layers");
}

bool isExportable(const QUrl& file) {
    return !file.isEmpty() && file.fileName() != u"Axis IP-Camera.qtz" && file.fileName() != u"Nemba Crawler.qtz";
}

bool isURLInBundle(const QUrl& file) {
    return file.toLocalFile().startsWith(Bundle::main().path() + '/');
}

void reportExport(const QString& path, const Result<void>& result) {
    if (!result) {
        Alert(localized("ExportLayerErrorTitle", "Export failed"), result.error().localizedDescription(),
              {localized("ExportLayerErrorCloseButton", "OK")})
            .show();
        return;
    }
    Alert alert(localized("ExportLayerSuccessTitle", "Layer Export successful"),
                localized("ExportLayerSuccessMessage",
                          "The layer was exported successfully. In order to modify the layer the necessary plug-ins "
                          "must be installed in your system. For more information and downloads please visit our "
                          "website."),
                {localized("ExportLayerSuccessOKButton", "OK"),
                 localized("ExportLayerSuccessShowWebsiteButton", "Visit website"),
                 localized("ExportLayerSuccessShowInFinderButton", "Show in Files")});
    alert.style = Alert::Informational;
    alert.show([path](int response) {
        if (response == Alert::SecondButton)
            HYHelpManager::sharedManager().openOnlineHelpForTopic("HYHTCreatingCustomLayers");
        if (response == Alert::ThirdButton) revealFiles({path});
    });
}

} // namespace

QWidget* HYLayerRepositoryViewController::loadView() {
    picker_ = new Picker(Picker::Rows::Pictures);
    picker_->advice = whereToLookFor;
    picker_->onChoose = [this](const PickerItem& item) { insert(templateOf(item), Place::AboveSelected); };
    picker_->onFavorite = [this](const PickerItem& item) { toggleFavorite(templateOf(item)); };
    picker_->onInfo = [this](const PickerItem& item, const QRect& button) { showInfo(templateOf(item), button); };
    picker_->onPackage = [this](const PickerItem& item) { downloadButtonPressed(templateOf(item)); };
    picker_->onDrag = [this](const PickerItem& item) { drag(templateOf(item)); };
    picker_->setContextMenuPolicy(Qt::CustomContextMenu);
    QObject::connect(picker_, &QWidget::customContextMenuRequested, [this](const QPoint& place) {
        if (Menu* menu = newMenu()) menu->popup(picker_->mapToGlobal(place));
    });
    addFooter();

    const auto& templates = repository().templatesController();
    templates->updateFilterPredicate();
    updateItems();
    tokens_.push_back(observeOnMain(*templates, "content", whileAlive(this, [](Self& self) {
        performCoalesced(refOf(&self), "items", whileAlive(&self, &Self::updateItems));
    })));
    return picker_;
}

void HYLayerRepositoryViewController::addFooter() {
    const auto add = [this](const HYLayerTemplate& entry, Block command) {
        auto* button = new Button(entry.name());
        button->setToolTip(entry.tagline());
        QObject::connect(button, &Button::clicked, command);
        picker_->addFooter(button);
    };
    add(*HYLayerTemplate::getMoreLayersLayerTemplate(), [] {
        HYHelpManager::openPage(NMOnlineDefaults::sharedOnlineDefaults().URLForKey("CustomLayerURL"),
                                "docs/compositions.md");
        reportUsageEvent("CustomLayer");
    });
    add(*HYLayerTemplate::importLayersFromDiskLayerTemplate(), whileAlive(this, &Self::importLayerTemplates));
}

void HYLayerRepositoryViewController::updateItems() {
    repository().updateCategoryHeadlines();
    QList<PickerItem> items;
    for (const auto& entry : repository().templatesController()->arrangedObjects()) {
        const auto layerTemplate = std::static_pointer_cast<HYLayerTemplate>(entry);
        if (layerTemplate->isCategoryHeadline())
            items.append(PickerItem::heading(layerTemplate->name()));
        else if (layerTemplate->isRemoteResource() || !layerTemplate->compositionURL().isEmpty())
            items.append(itemFor(layerTemplate));
    }
    const auto show = show_.lock();
    const auto brought = show ? repository().templatesBroughtBy(show) : QList<Ref<HYCompositionTemplate>>();
    if (!brought.isEmpty()) items.append(PickerItem::heading(QStringLiteral("From \"%1\"").arg(show->displayName())));
    for (const auto& each : brought) items.append(itemFor(std::static_pointer_cast<HYLayerTemplate>(each)));
    picker_->setItems(items);
    cancelDelayed(this, "items"); // what the headings have changed is shown
}

PickerItem HYLayerRepositoryViewController::itemFor(const Template& layerTemplate) const {
    using enum PickerItem::Package;
    PickerItem item;
    item.title = layerTemplate->name();
    item.detail = item.toolTip = layerTemplate->tagline();
    item.words = layerTemplate->categories() + ' ' + layerTemplate->descriptionText();
    item.image = layerPicture(layerTemplate.get());
    item.value = toVariant(layerTemplate);
    item.hasInfo = true;
    item.isFavorite = layerTemplate->isFavorited();
    if (!layerTemplate->isRemoteResource()) return item;
    item.isEnabled = layerTemplate->isInstalled();
    item.package = layerTemplate->isDownloading() ? Downloading : item.isEnabled ? Installed : Available;
    item.progress = downloads_.value(layerTemplate.get());
    return item;
}

void HYLayerRepositoryViewController::insert(const Template& layerTemplate, Place place) {
    const auto show = show_.lock();
    if (!show) return;
    const int selected = show->layers->layersController->selectionIndex();
    const int index = place == Place::Top             ? 0
                      : place == Place::Bottom        ? int(show->layers->layers().size())
                      : place == Place::BelowSelected ? selected + 1
                                                      : std::max(selected, 0);
    if (!show->layers->insertLayerTemplate(layerTemplate, index)) return beep();
    closePopover();
}

void HYLayerRepositoryViewController::toggleFavorite(const Template& layerTemplate) {
    layerTemplate->setIsUserFavorite(!layerTemplate->isFavorited());
    layerTemplate->updateName();
    updateItems();
    const auto& shown = picker_->shownItems();
    const int row = int(std::ranges::find(shown, layerTemplate, templateOf) - shown.begin());
    picker_->selectRow(row);
    picker_->list()->scrollToItem(picker_->list()->item(row));
}

void HYLayerRepositoryViewController::showInfo(const Template& layerTemplate, const QRect& button) {
    const auto info = make<HYUserInfoViewController>();
    info->helpURL = layerTemplate->helpURL();
    info->labelString = layerTemplate->descriptionText();
    if (info->labelString.isEmpty()) info->labelString = layerTemplate->tagline();
    infoPopover_ = make<Popover>(info);
    infoPopover_->show(picker_, Popover::Edge::Right, button);
}

void HYLayerRepositoryViewController::downloadButtonPressed(const Template& layerTemplate) {
    if (layerTemplate->isInstalled()) {
        layerTemplate->uninstallPackage();
    } else if (const auto job = layerTemplate->downloadAndInstall(whileAlive(this, &Self::updateItems))) {
        tokens_.push_back(job->observe(this, "fractionCompleted", [this, layerTemplate](const Change& change) {
            downloads_[layerTemplate.get()] = change.value<double>();
            updateItems();
        }));
    }
    updateItems();
}

void HYLayerRepositoryViewController::drag(const Template& layerTemplate) {
    const auto alive = refOf(this);
    const DragItem item{
        {HYLayerTemplate::writableTypesForPasteboard().first(), layerTemplate->pasteboardPropertyList()}};
    const QPixmap picture = layerPicture(layerTemplate.get()).pixmap(layerPictureSize);
    QWidget* window = picker_->window(); // the popover goes; the window that it points into stays
    QWidget* source = window->parentWidget() ? window->parentWidget() : window;
    closePopover();
    runDrag(source, {item}, DragCopy, picture, QRect({}, layerPictureSize).center());
}

Menu* HYLayerRepositoryViewController::newMenu() {
    const auto show = show_.lock();
    const PickerItem item = picker_->shownItems().value(picker_->selectedRow());
    const Template chosen = templateOf(item);
    if (!show || !chosen) return nullptr;
    Menu* menu = newContextMenu(picker_);
    const auto addInsert = [&](const char* title, Place place, bool isPossible = true) {
        addCommand(*menu, title, whileAlive(this, [chosen, place](Self& self) { self.insert(chosen, place); }),
                   item.isEnabled && isPossible);
    };
    addInsert("Insert Above Selected Layer", Place::AboveSelected);
    addInsert("Insert Below Selected Layer", Place::BelowSelected, show->layers->selectedLayer() != nullptr);
    addInsert("Insert on Top", Place::Top);
    addInsert("Insert at Bottom", Place::Bottom);
    menu->addSeparator();
    const QUrl file = chosen->compositionURL();
    addCommand(*menu, "Export…", whileAlive(this, [chosen](Self& self) { self.exportLayerTemplate(chosen); }),
               isExportable(file));
    const auto reveal = [file] {
        if (!revealFiles({file.toLocalFile()})) beep();
    };
    addCommand(*menu, "Show in Files", reveal, !file.isEmpty() && !isURLInBundle(file));
    return menu;
}

void HYLayerRepositoryViewController::exportLayerTemplate(const Template& layerTemplate) {
    SavePanel panel;
    panel.prompt = localized("ExportLayerSavePanelPrompt", "Export");
    panel.message = localized("ExportLayerSavePanelLabel", "Export to:");
    panel.nameFieldStringValue = layerTemplate->compositionURL().fileName();
    panel.allowedTypes = {QFileInfo(panel.nameFieldStringValue).suffix()};
    panel.begin(picker_->window(), [layerTemplate](const QString& path) {
        if (!path.isEmpty())
            repository().exportLayer(layerTemplate, QUrl::fromLocalFile(path), std::bind_front(reportExport, path));
    });
}

void HYLayerRepositoryViewController::importLayerTemplates() {
    OpenPanel panel;
    panel.allowsMultipleSelection = true;
    panel.allowedTypes = {"com.apple.quartz-composer-composition", "hylayer"};
    panel.begin(picker_->window(), [](const QStringList& paths) {
        for (const QString& path : paths) repository().importLayerWithAlertConfirmation(QUrl::fromLocalFile(path));
    });
}

} // namespace vela
