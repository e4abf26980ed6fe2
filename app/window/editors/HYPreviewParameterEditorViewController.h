#pragma once

#include "platform/ui/ViewController.h"

class QLabel;
class QVariantAnimation;

namespace vela {

class Button;
class FormRow;
class HYParameterScrollView;
class HYThemeSRRecorderControl;
class HYVideoLayerSetting;
class HeaderStrip;
class LayerStack;
class PopUpButton;
class Show;

// The lower half of the preview column. It follows the selection of the show's layers: it names the edited variant,
// sets what triggers it and its layer, and holds the editors of its inputs. Its buttons send their actions upwards.
class HYPreviewParameterEditorViewController : public ViewController {
public:
    explicit HYPreviewParameterEditorViewController(const Ref<Show>& document);
    void cleanup();

    // The strip with the variant's name.
    QWidget* layerVariantHeader();
    void setTriggersCollapsed(bool collapsed, bool animated = true);

protected:
    QWidget* loadView() override;
    void viewDidLoad() override;

private:
    struct TriggerControls {
        FormRow* row = nullptr;
        PopUpButton* event = nullptr;
        HYThemeSRRecorderControl* hotKey = nullptr;
    };

    QWidget* makeVariantHeader();
    QWidget* makeTriggers();
    void connectTriggers(const TriggerControls& controls, bool isOfVariant);
    void selectTriggerEvent(const TriggerControls& controls, bool isOfVariant);
    void selectedSettingDidChange();
    void updateControls();
    void updateTriggersHeight(double openness);

    const Weak<Show> document_;
    const Weak<LayerStack> layers_;
    Weak<HYVideoLayerSetting> setting_; // the one that is shown
    QWidget *header_ = nullptr, *triggers_ = nullptr, *triggersBody_ = nullptr;
    HeaderStrip* triggersHeader_ = nullptr;
    QLabel* layerVariantTitleLabel_ = nullptr;
    Button *previousButton_ = nullptr, *nextButton_ = nullptr, *removeButton_ = nullptr, *addButton_ = nullptr;
    TriggerControls layerTrigger_, settingTrigger_;
    HYParameterScrollView* parameterScrollView_ = nullptr;
    QVariantAnimation* folding_ = nullptr;
    bool areTriggersCollapsed_ = false;
    std::vector<Token> observations_;
};

} // namespace vela
