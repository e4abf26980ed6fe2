#include "app/window/sourcelist/adding/HYSourceTemplatesViewController.h"

#include "app/base/shell/packages/RemoteResourcesJob.h"
#include "app/base/uikit/controls/kit/Picker.h"
#include "app/base/uikit/controls/panes/HYUserInfoViewController.h"
#include "app/core/show/Show.h"
#include "app/core/show/WhereToLook.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/templates/HYAnimationTemplateRepository.h"
#include "app/core/sources/templates/HYSourceTemplatesRepository.h"
#include "app/core/sources/templates/UnavailableTemplates.h"
#include "app/window/sourcelist/UndoNames.h"
#include "app/window/sourcelist/adding/HYAddMediaOpenPanel.h"
#include "platform/ui/DragAndDrop.h"
#include "platform/ui/Popover.h"
#include "platform/ui/TextField.h"

namespace vela {

namespace {

using Role = HYSourceTemplate::Role;

ListController& allTemplates() {
    return *HYSourceTemplatesRepository::sharedSourceTemplatesRepository().sourceTemplatesArrayController;
}

const HYSourceTemplate& templateOf(const PickerItem& item) {
    return static_cast<const HYSourceTemplate&>(*item.value.value<Ref<Object>>());
}

} // namespace

QWidget* HYSourceTemplatesViewController::loadView() {
    picker_ = new Picker;
    picker_->advice = whereToLookFor;
    picker_->onChoose = [this](const PickerItem& item) { instantiate(templateOf(item)); };
    picker_->onDrag = [this](const PickerItem& item) { drag(templateOf(item)); };
    picker_->onInfo = [this](const PickerItem& item, const QRect& button) { showHelp(templateOf(item), button); };
    picker_->onPackage = [this](const PickerItem& item) { downloadOrRemovePackage(templateOf(item)); };
    templatesObserver_ = allTemplates().arrangedObjects.observe(this, [this](const Change&) { updateItems(); });
    updateItems();
    return picker_;
}

void HYSourceTemplatesViewController::viewWillAppear() {
    picker_->searchField()->clear();
    picker_->selectRow(-1);
}

void HYSourceTemplatesViewController::viewDidDisappear() {
    help_ = nullptr;
}

void HYSourceTemplatesViewController::updateItems() {
    QList<PickerItem> items;
    for (const auto& each : allTemplates().arrangedObjects())
        items.append(itemFor(std::static_pointer_cast<HYSourceTemplate>(each)));
    picker_->setItems(items);
}

PickerItem HYSourceTemplatesViewController::itemFor(const Ref<HYSourceTemplate>& sourceTemplate) const {
    if (sourceTemplate->role == Role::CategoryHeader) return PickerItem::heading(sourceTemplate->name());
    const QString reason = unavailableReasonForTemplate(sourceTemplate->templateClass);
    const bool lacksDevice = !sourceTemplate->enabled() && reason.isEmpty(); // its help says which
    PickerItem item{.title = sourceTemplate->name(),
                    .image = sourceTemplate->icon(),
                    .value = QVariant::fromValue(Ref<Object>(sourceTemplate)),
                    .isEnabled = sourceTemplate->enabled(),
                    .toolTip = lacksDevice ? sourceTemplate->helpText() : reason,
                    .words = sourceTemplate->searchWords(),
                    .hasInfo = true};
    const auto& animation = sourceTemplate->animationTemplate();
    if (!animation || !animation->isRemoteResource()) return item;
    using enum PickerItem::Package;
    const auto download = downloads_.find(sourceTemplate->typeIdentifier());
    item.isEnabled = animation->isInstalled();
    item.package = download != downloads_.end() ? Downloading : item.isEnabled ? Installed : Available;
    if (item.package == Downloading) item.progress = download->second.job->fractionCompleted();
    return item;
}

void HYSourceTemplatesViewController::instantiate(const HYSourceTemplate& sourceTemplate) {
    const auto self = refOf(this);
    const auto document = document_.lock();
    if (!document) return;
    closePopover();
    if (sourceTemplate.role == Role::NewGroup) {
        document->sourceRepository->groups.addNewSourceGroupAt(0);
        nameUndoAction(*document, "Create Source Group");
    } else if (sourceTemplate.role == Role::AddMedia) {
        const bool isPicture = sourceTemplate.templateClass == "HYAddStillImageSourceTemplate";
        addMediaSourcesInGroupWithIdentifier(document, groupIdentifierToInsertSource, panelView_,
                                             isPicture ? "public.image" : "public.movie");
    } else if (DocumentSources(*document).addSource(sourceTemplate, groupIdentifierToInsertSource)) {
        nameUndoAction(*document, "Create Source");
    }
}

void HYSourceTemplatesViewController::drag(const HYSourceTemplate& sourceTemplate) {
    if (sourceTemplate.role == Role::AddMedia || !panelView_) return;
    const auto self = refOf(this);
    const QPixmap picture = picker_->grab(picker_->rowRect(picker_->selectedRow()));
    closePopover();
    runDrag(panelView_, {{{sourceTemplate.pasteboardType(), sourceTemplate.pasteboardPropertyList()}}}, DragCopy,
            picture, {20, 18});
}

void HYSourceTemplatesViewController::showHelp(const HYSourceTemplate& sourceTemplate, const QRect& button) {
    const auto info = make<HYUserInfoViewController>();
    info->labelString = sourceTemplate.helpText().isEmpty() ? QStringLiteral("Sorry, no description available.")
                                                            : sourceTemplate.helpText();
    info->helpURL = sourceTemplate.helpURL();
    info->helpTopic = sourceTemplate.helpTopic();
    help_ = make<Popover>(info);
    help_->show(picker_, Popover::Edge::Right, button);
}

void HYSourceTemplatesViewController::downloadOrRemovePackage(const HYSourceTemplate& sourceTemplate) {
    const auto& animation = sourceTemplate.animationTemplate();
    const QString type = sourceTemplate.typeIdentifier();
    const auto didEnd = [weak = weakOf(this), type] {
        HYAnimationTemplateRepository::sharedAnimationTemplateRepository().updateRemoteTemplates();
        if (const auto self = weak.lock()) {
            self->downloads_.erase(type);
            self->updateItems();
        }
    };
    if (animation->isInstalled())
        animation->uninstallPackage();
    else if (const auto job = animation->downloadAndInstall(didEnd))
        downloads_[type] = {job, job->fractionCompleted.observe(this, [this](double) { updateItems(); })};
    updateItems();
}

} // namespace vela
