#pragma once

#include "platform/ui/ViewController.h"

#include <QIcon>

namespace vela {

class HYAudioControl;
class HYAudioGraph;
class HYAudioMixConfiguration;
class PopUpButton;

// Whoever takes the mix that a chooser offers.
class HYAudioMixChooserViewControllerDelegate {
public:
    virtual ~HYAudioMixChooserViewControllerDelegate() = default;
    virtual uint32_t currentAudioMix() const = 0;
    virtual void audioMixChooserSelectedAudioMix(uint32_t mix) = 0; // HYAudioNoMix for "None"
    // Without an answer all mixes but the program's may.
    virtual std::optional<bool> allowsRenaming(uint32_t /*mix*/) const { return {}; }
    virtual std::optional<bool> allowsDeletion(uint32_t /*mix*/) const { return {}; }
    virtual bool shouldPresentAudioMixWindow() const { return false; } // for a mix that was just made
    virtual bool allowsAudioMixWindow() const { return true; }
    virtual bool allowsNoAudio() const { return true; }
};

// A delegate that has entries of its own.
class HYAudioMixChooserViewControllerExtendedDelegate : public HYAudioMixChooserViewControllerDelegate {
public:
    struct Item {
        QString title;
        QVariant value; // a uint32_t is a mix; none is a heading
        QIcon image = {};
    };
    virtual QVariant currentValue() const { return {}; } // while one of them is chosen
    virtual void audioMixChooserSelectedValue(const QVariant&) {}
    virtual QList<Item> appendMenuItemsFirst() const { return {}; }
    virtual QList<Item> appendMenuItemsLast() const { return {}; }
};

// A row of a form in which the user picks one of the show's mixes, makes, renames and deletes them. It has no choice of
// its own: it shows its delegate's. Main thread.
class HYAudioMixChooserViewController : public ViewController {
public:
    HYAudioMixChooserViewController();

    Weak<HYAudioMixChooserViewControllerDelegate> delegate;
    Weak<HYAudioGraph> audioEngine;
    // To be set before the view is loaded.
    bool showAudioLevelMeter = false;
    QString labelTitle = QStringLiteral("Audio:");

    void updateAudioMixMenu();
    void createNewAudioMix();
    void renameSelectedAudioMix();
    void deleteSelectedAudioMix();
    // On that mix, else on the selected one.
    void openMixPanel(std::optional<uint32_t> mix = {});

protected:
    QWidget* loadView() override;
    void viewWillAppear() override;
    void viewDidDisappear() override { tokens_.clear(); }
    // While the view is shown, the menu follows that notification.
    void updateMenuOn(const QString& notification, const Object* sender);

    std::vector<Token> tokens_; // while the view is shown

private:
    void popupSelectionDidChange(const ActionSender& sender);
    void openContextMenu(QWidget* at);
    void deleteMix(const Ref<HYAudioMixConfiguration>& mix);
    std::optional<uint32_t> selectedMix() const;
    Ref<HYAudioMixConfiguration> selectedConfiguration() const;
    bool allows(std::optional<bool> (HYAudioMixChooserViewControllerDelegate::*question)(uint32_t) const) const;
    QStringList titlesOfOtherMixes() const;

    QPointer<PopUpButton> audioMixPopUpButton_;
    HYAudioControl* audioLevelMeter_ = nullptr;
};

} // namespace vela
