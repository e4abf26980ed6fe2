#include "app/kinds/streaming/platforms/views/PlatformViewController.h"

#include "platform/ui/Desktop.h"

#include <QProgressBar>
#include <QUrl>

namespace vela {

static Ref<Object> choiceIn(const QVariant& item) {
    return item.value<Ref<Object>>();
}

PlatformViewController::PlatformViewController() {
    addAction("chooseItem:", [this](const ActionSender& sender) {
        if (const auto choice = choiceIn(sender.representedObject)) return choose(choice);
        if (const QUrl url = sender.representedObject.toUrl(); !url.isEmpty()) openURL(url);
        updateMenu();
    });
}

Ref<PlatformStreamingService> PlatformViewController::platform() const {
    return std::static_pointer_cast<PlatformStreamingService>(representedObject());
}

FormRow& PlatformViewController::addPopUp(Form& form, const QString& label, std::function<void()> reload,
                                          PopUpButton* popUp) {
    popUp_ = popUp ? popUp : new PopUpButton;
    popUp_->setObjectName("platformChoice");
    popUp_->setAction("chooseItem:", this);
    // The platform's titles may be of any length.
    popUp_->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    popUp_->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    FormRow& row = form.row(label, popUp_);
    if (!reload) return row;

    addAction("reload:", [reload](auto&) { reload(); });
    auto* busy = new QProgressBar;
    busy->setRange(0, 0);
    busy->setFixedSize(24, 6);
    row.add(busy).addButton("Reload", "reload:");
    // The output tells of it while it can't start.
    row.follow("obstacle", [&row, service = platform()](const QVariant& text) {
        row.note(service->readyForStreaming() ? text.toString() : QString());
    });
    return row.follow("loading", [busy](const QVariant& isLoading) { busy->setVisible(isLoading.toBool()); });
}

void PlatformViewController::addHeading(const QString& title) {
    popUp_->addItem(title);
    popUp_->setItemEnabled(popUp_->count() - 1, false);
}

void PlatformViewController::addMissingChoice(const QString& none) {
    const QString title = platform()->chosenTitle;
    popUp_->insertItem(0, title.isEmpty() ? none : title + " (not found)");
    popUp_->setCurrentIndex(0);
}

void PlatformViewController::addLastMenuItem(const QString& title, const QUrl& url) {
    if (popUp_->count() > 0) popUp_->addSeparatorItem();
    popUp_->addItem(title, url);
}

void PlatformViewController::addChoice(const QString& title, const Ref<Object>& choice, bool isIndented) {
    popUp_->addItem(isIndented ? "   " + title : title, QVariant::fromValue(choice));
}

bool PlatformViewController::showChoice(const Ref<Object>& choice) {
    return choice && popUp_->selectItemWithRepresentedObject(QVariant::fromValue(choice));
}

void PlatformViewController::showChoiceOrFirst(const Ref<Object>& choice) {
    if (showChoice(choice)) return;
    if (platform()->chosenTitle().isEmpty())
        for (int index = 0; index < popUp_->count(); ++index)
            if (const auto first = choiceIn(popUp_->representedObject(index))) {
                popUp_->setCurrentIndex(index);
                return choose(first);
            }
    addMissingChoice();
}

} // namespace vela
