#pragma once

#include "app/base/uikit/controls/panes/HYHeightCollapsibleViewController.h"
#include "app/kinds/writers/views/HYAVEncoderSettingsViewController.h"

namespace vela {

class Form;
class HYStreamSubmissionViewController;
class HYStreamWriterOutputDestinationSettings;
class PopUpButton;
struct HYStreamFMLEParseResult;

// The settings pane of a stream output. A service brings its own part with `addView`, as a form without margins.
class HYStreamSettingsViewController : public HYSettingsWithAdvancedSectionViewController,
                                       public HYAVEncoderSettingsViewControllerDelegate {
public:
    explicit HYStreamSettingsViewController(const Ref<HYStreamWriterOutputDestinationSettings>& settings);
    bool allowsVideoCodec(uint32_t codec) const override;
    bool allowsAudioCodec(uint32_t codec) const override;

protected:
    QWidget* loadView() override;
    void viewDidLoad() override;
    void viewWillAppear() override;
    QString advancedSettingsSummary() const override;

private:
    void addSharingOption(Form& form);
    void showSubmissionSheet();
    void updateStreamingServices();
    void updateServiceMenu();
    void showSelectedService();
    void changeService(const ActionSender& sender);
    void importFMLEProfile();
    void applyProfile(const HYStreamFMLEParseResult& profile);

    const Ref<HYStreamWriterOutputDestinationSettings> settings_;
    const Ref<HYAVEncoderSettingsViewController> encoder_ = make<HYAVEncoderSettingsViewController>();
    Ref<ViewController> currentServiceController_;
    Ref<HYStreamSubmissionViewController> submission_;
    PopUpButton* streamingServicesPopUpButton_ = nullptr;
    QWidget* serviceView_ = nullptr;
    std::vector<Token> accountChanges_;
};

} // namespace vela
