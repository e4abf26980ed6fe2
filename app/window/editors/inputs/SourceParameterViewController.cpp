#include "app/window/editors/inputs/SourceParameterViewController.h"

#include "app/base/uikit/controls/kit/FormRow.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/show/Show.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/repository/AddedSources.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/repository/SourceMenus.h"
#include "app/window/editors/inputs/StayAlive.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Menu.h"
#include "platform/ui/PopUpButton.h"

#include <QAbstractItemView>

namespace vela {

namespace {

class LazyPopUpButton : public PopUpButton {
public:
    std::function<void()> willBeUsed;

    void showPopup() override {
        willBeUsed();
        PopUpButton::showPopup();
    }

protected:
    void keyPressEvent(QKeyEvent* event) override {
        willBeUsed();
        PopUpButton::keyPressEvent(event);
    }
};

} // namespace

Ref<HYSource> SourceParameterViewController::source() const {
    const auto edited = renderer();
    return edited ? std::dynamic_pointer_cast<HYSource>(edited->sourceForInputKey(key())) : nullptr;
}

void SourceParameterViewController::setSource(const Ref<HYSource>& source) {
    if (const auto edited = renderer()) edited->setInput({.source = source}, key());
}

PopUpButton* SourceParameterViewController::makePopUp() {
    auto* popUp = new LazyPopUpButton;
    parameterButton_ = popUp;
    popUp->setObjectName(key());
    popUp->willBeUsed = [weak = weakOf(this)] {
        const auto self = weak.lock();
        if (!self || std::exchange(self->listsAll_, true)) return;
        self->updateMenu();
    };
    popUp->setAction("changeParameter:", this);
    addAction("changeParameter:", [this](const ActionSender& item) {
        const Token alive = stayAlive(refOf(this));
        changeParameter(item);
    });

    auto& center = NotificationCenter::shared();
    const auto isOutOfDate = [this](Notification&) {
        performCoalesced(refOf(this), "updateMenu", [this] {
            listsAll_ = parameterButton_->view()->isVisible();
            updateMenu();
        });
    };
    for (const QString& name :
         {HYSourceNameDidChangeNotification, HYSourceRepositorySourceMenuesNeedsUpdateNotification,
          QStringLiteral("HYDeviceAudioSourceDidChangeAudioDeviceNotification")})
        tokens_.push_back(center.observe(this, name, nullptr, isOutOfDate, Queue::main()));
    tokens_.push_back(center.observe(this, HYProtocolRendererVideoSourceDidChangeNotification, renderer().get(),
                                     [this](Notification& notice) {
                                         if (notice.userInfo.value(HYProtocolRendererInputKey) == key())
                                             rendererDidChange();
                                     }));
    return popUp;
}

void SourceParameterViewController::rendererDidChange() {
    updateMenu();
}

void SourceParameterViewController::updateMenu() {
    const auto show = input().document.lock();
    if (!renderer() || !show) return;
    const Ref<HYSource> chosen = source();
    SourceMenuOptions options = menuOptions();
    if (!listsAll_)
        options.filter = [&chosen, takes = options.filter](const HYSource& one) {
            return &one == chosen.get() && takes(one);
        };

    PopUpButton& popUp = *parameterButton_;
    popUp.clear();
    const auto menu = sourcesMenu(*show->sourceRepository, options);
    for (const QAction* action : menu->actions()) {
        const auto* item = qobject_cast<const MenuItem*>(action);
        item ? popUp.addItem(item->title(), item->representedObject, 0, item->icon()) : popUp.addSeparatorItem();
        if (item && !item->isEnabled()) popUp.setItemEnabled(popUp.count() - 1, false);
    }
    const bool isMissing = !chosen && renderer()->sourceForInputKey(key());
    if (isMissing) popUp.addItem(QStringLiteral("Missing Source"), {}, MissingTag);
    if (popUp.count() > 0) popUp.addSeparatorItem();
    addOtherItems(popUp);
    if (!chosen || !popUp.selectItemWithRepresentedObject(toVariant(chosen)))
        popUp.selectItemWithTag(isMissing ? MissingTag : NoneTag);
}

void SourceParameterViewController::changeParameter(const ActionSender& item) {
    if (item.tag == MissingTag) return; // it stays the choice until it is back
    setSource(fromVariant<Ref<HYSource>>(item.representedObject).value_or(nullptr));
}

// ---- Sound

static const QString addMediaAction = QStringLiteral("addMedia:");

QWidget* HYParameterAudioSourceViewController::loadView() {
    FormRow& row = makeRow()->add(makePopUp());
    rendererDidChange();
    return &row;
}

SourceMenuOptions HYParameterAudioSourceViewController::menuOptions() const {
    return {.filter = [](const HYSource& source) { return source.hasAudio(); }, .includeZoomSources = true};
}

void HYParameterAudioSourceViewController::addOtherItems(PopUpButton& popUp) const {
    popUp.addItem(QStringLiteral("None"), {}, NoneTag);
    popUp.addSeparatorItem();
    popUp.addItem(QStringLiteral("Add Media..."), {}, AddMediaTag);
    popUp.setItemEnabled(popUp.count() - 1, Actions::target(addMediaAction, &popUp));
}

void HYParameterAudioSourceViewController::changeParameter(const ActionSender& item) {
    if (item.tag != AddMediaTag) return SourceParameterViewController::changeParameter(item);
    addMediaSource();
    rendererDidChange();
}

// The files come later. The user may have selected another layer by then.
void HYParameterAudioSourceViewController::addMediaSource() {
    const AddedSourcesHandler choose = [edited = input().renderer, key = key()](const auto& added) {
        if (const auto chooser = edited.lock()) chooser->setInput({.source = added.first()}, key);
    };
    Actions::send(addMediaAction, {view(), QVariant::fromValue(choose)});
}

} // namespace vela
