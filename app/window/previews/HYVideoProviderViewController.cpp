#include "app/window/previews/HYVideoProviderViewController.h"

#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/core/outputs/providers/HYVideoProvider.h"
#include "app/core/show/Show.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/repository/SourceMenus.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Images.h"
#include "platform/ui/Menu.h"
#include "platform/ui/PopUpButton.h"

namespace vela {

namespace {

using Kind = HYVideoProviderKind;

QString keyOf(Kind kind) {
    return HYVideoProvider::keyForVideoProviderType(kind);
}

} // namespace

HYVideoProviderViewController::HYVideoProviderViewController() {
    addAction("videoSelectionChanged:",
              [this](const ActionSender& sender) { videoSelectionChanged(sender.representedObject.toString()); });
}

Ref<HYVideoProvider> HYVideoProviderViewController::representedVideoProvider() const {
    return std::dynamic_pointer_cast<HYVideoProvider>(representedObject());
}

QWidget* HYVideoProviderViewController::loadView() {
    videoSelectionPopup_ = new PopUpButton;
    videoSelectionPopup_->setObjectName("videoSelection");
    videoSelectionPopup_->setAction("videoSelectionChanged:", this);
    Form form(this);
    form.row(labelTitle, videoSelectionPopup_);
    return form.view();
}

void HYVideoProviderViewController::viewDidLoad() {
    auto& center = NotificationCenter::shared();
    for (const QString& name :
         {HYSourceRepositorySourceMenuesNeedsUpdateNotification, HYSourceNameDidChangeNotification})
        tokens_.push_back(center.observe(
            this, name, nullptr,
            [this](Notification&) { // one for each source, when a folder of photos comes
                performCoalesced(refOf(this), "menu", [this] { createVideoSelectionMenu(); });
            },
            dispatch_async_to_main_if_needed));
    tokens_.push_back(center.observe(
        this, HYVideoProviderSettingsChangedNotification, nullptr, [this](Notification&) { updateVideoSelection(); },
        dispatch_async_to_main_if_needed));
    tokens_.push_back(representedObject.observe(
        this, [this](const Ref<Object>&) { createVideoSelectionMenu(); }, New | Initial));
}

void HYVideoProviderViewController::createVideoSelectionMenu() {
    if (!isViewLoaded()) return;
    PopUpButton& popUp = *videoSelectionPopup_;
    popUp.clear();
    const auto provider = representedVideoProvider();
    const auto show = provider ? provider->document() : nullptr;
    if (!show || !show->sourceRepository) return;

    const auto menu = sourcesMenu(
        *show->sourceRepository,
        {.filter = [](const HYSource& source) { return source.hasVideo() && !source.hideFromSourceRepository(); },
         .includeZoomSources = includeZoomSources,
         .useIdentifiers = true});
    popUp.addItem("Program Output", keyOf(Kind::ProgramOut), 0, imageNamed("ProgramOutput", menuItemSize, iconColor()));
    for (const MenuItem* item : menu->items()) {
        const bool isHeading = !item->representedObject.isValid();
        if (isHeading) popUp.addSeparatorItem();
        popUp.addItem(item->title(), item->representedObject, 0, item->icon());
        popUp.setItemEnabled(popUp.count() - 1, !isHeading);
    }
    if (includeNoneMenuItem) {
        if (!menu->isEmpty()) popUp.addSeparatorItem();
        popUp.addItem("None", keyOf(Kind::None));
    }
    updateVideoSelection();
}

void HYVideoProviderViewController::updateVideoSelection() {
    const auto provider = representedVideoProvider();
    if (!provider || !isViewLoaded()) return;
    const Kind kind = provider->providerType;
    const QString current =
        kind == Kind::VideoSource
            ? provider->providerSettings().value(HYVideoProviderSettingSourceIdentifierKey).toString()
            : keyOf(kind == Kind::ProgramOut ? kind : Kind::None);
    if (videoSelectionPopup_->selectItemWithRepresentedObject(current)) return;
    if (kind == Kind::VideoSource) videoSelectionPopup_->addItem("Missing Source", current);
    videoSelectionPopup_->setCurrentIndex(kind == Kind::VideoSource ? videoSelectionPopup_->count() - 1 : -1);
}

void HYVideoProviderViewController::videoSelectionChanged(const QString& choice) {
    const auto provider = representedVideoProvider();
    if (!provider || choice.isEmpty()) return;
    provider->changeWithUndo([&] {
        if (choice == keyOf(Kind::ProgramOut) || choice == keyOf(Kind::None))
            provider->updateProviderType(HYVideoProvider::videoProviderTypeForKey(choice));
        else
            provider->selectVideoSourceWithIdentifier(choice);
    });
}

} // namespace vela
