#include "app/window/mixer/HYAudioMixChooserViewController.h"

#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/audio/mixes/HYAudioMixConfiguration.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/outputs/providers/HYAudioProvider.h"
#include "app/core/outputs/providers/MixDeletion.h"
#include "app/window/mixer/DynamicsPopover.h"
#include "app/window/mixer/HYAudioControl.h"
#include "app/window/mixer/HYAudioMixConfigurationManagerWindowController.h"
#include "app/window/mixer/MixLevels.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Button.h"
#include "platform/ui/PopUpButton.h"

#include <QKeyEvent>
#include <QLineEdit>

namespace vela {

namespace {

using Delegate = HYAudioMixChooserViewControllerDelegate;
using ExtendedDelegate = HYAudioMixChooserViewControllerExtendedDelegate;

constexpr int createTag = 1;

// Keys open its menu: stepping through the entries of a closed one would make a mix on the way.
class MixPopUp : public PopUpButton {
protected:
    void keyPressEvent(QKeyEvent* event) override {
        switch (event->key()) {
        case Qt::Key_Up:
        case Qt::Key_Down:
        case Qt::Key_PageUp:
        case Qt::Key_PageDown:
        case Qt::Key_Home:
        case Qt::Key_End:
            return showPopup();
        default:
            PopUpButton::keyPressEvent(event);
        }
    }
};

std::optional<uint32_t> mixOf(const QVariant& value) {
    return value.typeId() == QMetaType::UInt ? std::optional(value.toUInt()) : std::nullopt;
}

void addItems(PopUpButton& popUp, const QList<ExtendedDelegate::Item>& items) {
    for (const auto& item : items) {
        popUp.addItem(item.title, item.value, 0, item.image);
        popUp.setItemEnabled(popUp.count() - 1, item.value.isValid());
    }
}

void rename(HYAudioMixConfiguration& mix, const QString& title) {
    const QString before = mix.title;
    mix.title = title;
    for (QWidget* window : DynamicsPopover::windowsOf(mix))
        window->setWindowTitle(window->windowTitle().replace(before, title));
}

void enableOKButton(const QWidget& field, bool enabled) {
    for (auto* button : field.window()->findChildren<QAbstractButton*>())
        if (button->text().remove('&') == "OK") button->setEnabled(enabled);
}

} // namespace

HYAudioMixChooserViewController::HYAudioMixChooserViewController() {
    addAction("popupSelectionDidChange:", [this](const ActionSender& sender) { popupSelectionDidChange(sender); });
    addAction("openContextMenu:", [this](const ActionSender& sender) { openContextMenu(sender.as<QWidget>()); });
    addAction(
        "renameSelectedAudioMix:", [this](auto&) { renameSelectedAudioMix(); },
        [this](MenuItem&) { return allows(&Delegate::allowsRenaming); });
    addAction(
        "deleteSelectedAudioMix:", [this](auto&) { deleteSelectedAudioMix(); },
        [this](MenuItem&) { return allows(&Delegate::allowsDeletion); });
    addAction(
        "presentMixPanel:", [this](auto&) { openMixPanel(); },
        [this](MenuItem&) { return !delegate.expired() && selectedMix(); });
}

QWidget* HYAudioMixChooserViewController::loadView() {
    audioMixPopUpButton_ = new MixPopUp;
    audioMixPopUpButton_->setObjectName("audioMix");
    audioMixPopUpButton_->setAction("popupSelectionDidChange:", this);
    Form form(this);
    FormRow& row = form.row(labelTitle, audioMixPopUpButton_);
    if (showAudioLevelMeter) {
        audioLevelMeter_ = HYAudioControl::meter();
        QWidget* well = meterWell(audioLevelMeter_);
        well->setFixedWidth(FormRow::numberWidth);
        row.add(well);
    }
    Button* more = symbolButton("Gear", "openContextMenu:", "Edit audio mixes", FormRow::controlHeight);
    more->setBordered(true);
    row.add(more);
    return form.view();
}

void HYAudioMixChooserViewController::viewWillAppear() {
    tokens_.clear();
    updateMenuOn(HYAudioGraphMixWasAddedNotification, nullptr);
    updateMenuOn(HYAudioGraphMixWasRemovedNotification, nullptr);
    updateMenuOn(HYAudioMixConfigurationTitleChangedNotification, nullptr);
    updateMenuOn(HYAudioMixConfigurationMuteChangedNotification, nullptr);
    updateAudioMixMenu();
}

void HYAudioMixChooserViewController::updateMenuOn(const QString& notification, const Object* sender) {
    tokens_.push_back(NotificationCenter::shared().observe(
        this, notification, sender,
        [this](Notification&) { performCoalesced(refOf(this), "menu", [this] { updateAudioMixMenu(); }); },
        dispatch_async_to_main_if_needed));
}

void HYAudioMixChooserViewController::updateAudioMixMenu() {
    const auto engine = audioEngine.lock();
    const auto client = delegate.lock();
    if (!engine || !client || !audioMixPopUpButton_) return;
    const auto* extended = dynamic_cast<const ExtendedDelegate*>(client.get());
    PopUpButton& popUp = *audioMixPopUpButton_;

    popUp.clear();
    if (client->allowsNoAudio()) {
        popUp.addItem("None", HYAudioNoMix);
        popUp.addSeparatorItem();
    }
    if (extended)
        addItems(popUp, QList<ExtendedDelegate::Item>{{"Audio Mixes", {}}} + extended->appendMenuItemsFirst());
    QList<uint32_t> buses = engine->activeMixes();
    std::ranges::sort(buses);
    for (const uint32_t bus : std::as_const(buses))
        if (const auto mix = engine->configurationForMix(bus); mix && (mix->isPublic() || bus == engine->masterMixID()))
            popUp.addItem(mix->titleIncludingMuted(), bus);
    popUp.addItem("   Create New Audio Mix…", {}, createTag);
    if (const auto last = extended ? extended->appendMenuItemsLast() : QList<ExtendedDelegate::Item>();
        !last.isEmpty()) {
        popUp.addSeparatorItem();
        addItems(popUp, last);
    }

    const QVariant own = extended ? extended->currentValue() : QVariant();
    if (!popUp.selectItemWithRepresentedObject(own.isValid() ? own : client->currentAudioMix()))
        popUp.setCurrentIndex(-1);
    if (!audioLevelMeter_) return;
    const auto chosen = engine->configurationForMix(client->currentAudioMix());
    audioLevelMeter_->setLevelSource(levelSourceForMix(engine, client->currentAudioMix()));
    audioLevelMeter_->setMuted(chosen && chosen->mute());
}

void HYAudioMixChooserViewController::popupSelectionDidChange(const ActionSender& sender) {
    const auto client = delegate.lock();
    if (!client) return;
    if (sender.tag == createTag)
        createNewAudioMix();
    else if (const auto mix = mixOf(sender.representedObject))
        client->audioMixChooserSelectedAudioMix(*mix);
    else if (auto* extended = dynamic_cast<ExtendedDelegate*>(client.get()))
        extended->audioMixChooserSelectedValue(sender.representedObject);
    updateAudioMixMenu();
}

std::optional<uint32_t> HYAudioMixChooserViewController::selectedMix() const {
    return audioMixPopUpButton_ ? mixOf(audioMixPopUpButton_->selectedObject()) : std::nullopt;
}

Ref<HYAudioMixConfiguration> HYAudioMixChooserViewController::selectedConfiguration() const {
    const auto engine = audioEngine.lock();
    return engine ? engine->configurationForMix(selectedMix().value_or(HYAudioNoMix)) : nullptr;
}

bool HYAudioMixChooserViewController::allows(std::optional<bool> (Delegate::*question)(uint32_t) const) const {
    const auto client = delegate.lock();
    const auto mix = selectedConfiguration();
    return client && mix && (*client.*question)(mix->mixID).value_or(!mix->isMasterMixConfiguration());
}

void HYAudioMixChooserViewController::openContextMenu(QWidget* at) {
    const auto client = delegate.lock();
    if (!at || !client) return;
    Menu menu;
    menu.addItem("Rename Audio Mix…", "renameSelectedAudioMix:")->setTarget(this);
    menu.addItem("Delete Audio Mix", "deleteSelectedAudioMix:")->setTarget(this);
    if (client->allowsAudioMixWindow()) {
        menu.addSeparator();
        menu.addItem("Open Audio Mix Window", "presentMixPanel:")->setTarget(this);
    }
    menu.popUp(at);
}

void HYAudioMixChooserViewController::createNewAudioMix() {
    const auto engine = audioEngine.lock();
    const auto client = delegate.lock();
    if (!engine || !client) return;
    const auto mix = engine->createMix();
    if (!mix) return velaLog(LogAudio, 1, description() + " couldn't create a new mix configuration.");
    mix->isPersisted = true;
    client->audioMixChooserSelectedAudioMix(mix->mixID);
    updateAudioMixMenu();
    if (client->shouldPresentAudioMixWindow()) openMixPanel(mix->mixID());
}

QStringList HYAudioMixChooserViewController::titlesOfOtherMixes() const {
    const auto engine = audioEngine.lock();
    QStringList titles;
    for (int i = 0; i < audioMixPopUpButton_->count(); ++i) {
        const auto bus = mixOf(audioMixPopUpButton_->representedObject(i));
        if (!bus || bus == selectedMix()) continue;
        const auto mix = engine->configurationForMix(*bus);
        titles.append(mix ? mix->title() : audioMixPopUpButton_->itemText(i));
    }
    return titles;
}

void HYAudioMixChooserViewController::renameSelectedAudioMix() {
    const auto mix = selectedConfiguration();
    if (!mix) return;
    auto* field = new QLineEdit(mix->title);
    field->setPlaceholderText(mix->title);
    field->setMinimumWidth(300);
    field->selectAll();
    const auto name = std::make_shared<QString>(); // empty while the text is none that the mix may have
    QObject::connect(field, &QLineEdit::textChanged, field,
                     [field, name, taken = titlesOfOtherMixes()](const QString& text) {
                         *name = taken.contains(text) ? QString() : text;
                         enableOKButton(*field, !name->isEmpty());
                     });
    Alert alert("Enter a new name for the audio mix:", {}, {"OK", "Cancel"});
    alert.accessoryView = field;
    alert.beginSheet(view()->window(), [mix, name](int response, bool) {
        if (response == Alert::FirstButton && !name->isEmpty()) rename(*mix, *name);
    });
    if (alert.accessoryView) enableOKButton(*alert.accessoryView, false);
}

void HYAudioMixChooserViewController::deleteSelectedAudioMix() {
    const auto mix = selectedConfiguration();
    if (!mix) return;
    if (HYAudioProvider::usersOf(*mix).isEmpty()) return deleteMix(mix);
    Alert alert(QStringLiteral("An output uses “%1”.").arg(mix->title()),
                "Without it, the output takes the program mix.", {"Cancel", "Delete"});
    alert.show([weak = weakOf(this), mix](int answer) {
        const auto self = weak.lock();
        if (self && answer == Alert::SecondButton) self->deleteMix(mix);
    });
}

void HYAudioMixChooserViewController::deleteMix(const Ref<HYAudioMixConfiguration>& mix) {
    const auto shows = HYDocumentController::sharedDocumentController().documents();
    const auto show = std::ranges::find(shows, audioEngine.lock(), [](const auto& each) { return each->audioMixer; });
    if (show == shows.end() || !vela::deleteMix(*show, mix)) return;
    for (QWidget* window : DynamicsPopover::windowsOf(*mix)) window->close();
    updateAudioMixMenu();
}

void HYAudioMixChooserViewController::openMixPanel(std::optional<uint32_t> mix) {
    const auto engine = audioEngine.lock();
    if (!mix) mix = selectedMix();
    if (engine && mix) HYAudioMixConfigurationManagerWindowController::shared().showMix(engine, *mix);
}

} // namespace vela
