#pragma once

#include "app/window/mixer/HYAudioMixChooserViewController.h"

namespace vela {

class HYAudioProvider;

// The mix chooser of whoever has an audio provider: it offers the provider's mix-minus and single sources too, and
// shows a meter. Each choice can be undone.
class AudioProviderChooser : public HYAudioMixChooserViewController,
                             public HYAudioMixChooserViewControllerExtendedDelegate {
public:
    explicit AudioProviderChooser(const Ref<HYAudioProvider>& provider) : provider_(provider) {}

    uint32_t currentAudioMix() const override;
    void audioMixChooserSelectedAudioMix(uint32_t mix) override;
    std::optional<bool> allowsRenaming(uint32_t) const override { return false; }
    std::optional<bool> allowsDeletion(uint32_t mix) const override;
    bool shouldPresentAudioMixWindow() const override { return true; }
    QVariant currentValue() const override;
    void audioMixChooserSelectedValue(const QVariant& value) override;
    QList<Item> appendMenuItemsFirst() const override;
    QList<Item> appendMenuItemsLast() const override;

protected:
    void setup() override;
    void viewWillAppear() override;

private:
    const Ref<HYAudioProvider> provider_;
};

} // namespace vela
