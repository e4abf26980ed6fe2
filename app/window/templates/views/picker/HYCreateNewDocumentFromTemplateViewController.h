#pragma once

#include "app/window/templates/HYShowSettingsDocumentSegment.h"
#include "platform/ui/ViewController.h"

class QLabel;

namespace vela {

class Button;
class HYDocument;
class HYVideoDimensionViewModel;
class PopUpButton;
class TextField;

// The panel below the templates: it offers size and frame rate, and makes the show. One of the user's templates brings
// its own; for the others it offers what was chosen last.
class HYCreateNewDocumentFromTemplateViewController : public ViewController {
public:
    static constexpr int panelHeight = 130;
    HYCreateNewDocumentFromTemplateViewController();

    void reloadData(const Ref<HYShowSettingsDocumentSegment>& segment, HYDocumentTemplateCategorie category);
    // Does nothing for a template that has yet to be downloaded.
    void createNewDocument();

protected:
    QWidget* loadView() override;

private:
    QWidget* makeSettings();
    QWidget* makeCustomDimensions();
    void loadLastSelectedFPS();
    void loadLastSelectedDimensions();
    QSize fetchSavedDimensions() const;
    void selectTemplateDimension();
    bool isCustomDimension() const;
    void showDimension(const QSize& size);
    void updateCustomDimensionsFromUserInput();
    void saveLastSettings() const;
    bool needsDownload() const;

    const Ref<HYVideoDimensionViewModel> videoDimensionViewModel_;
    Ref<HYShowSettingsDocumentSegment> documentSegment_;
    bool isUserTemplate_ = false;
    QSize selectedDimension_;

    QLabel *templateNameTextField_ = nullptr, *aspectRatioTextField_ = nullptr;
    QWidget *allSettings_ = nullptr, *customDimensions_ = nullptr;
    PopUpButton *dimensionsPopup_ = nullptr, *frameRatePopup_ = nullptr;
    TextField *widthTextField_ = nullptr, *heightTextField_ = nullptr;
    Button* createNewDocumentButton_ = nullptr;
};

} // namespace vela
