#pragma once

#include "app/window/editors/inputs/HYParameterViewController.h"

namespace vela {

class PopUpButton;

// A file, of which the show keeps a copy, or a folder, which stays where it is.
class HYParameterFilePathViewController : public HYParameterViewController {
public:
    using HYParameterViewController::HYParameterViewController;

    void rendererDidChange() override;

protected:
    QWidget* loadView() override;

private:
    enum Item { CurrentFile, Choose, Reveal };
    void choose();
    void take(const QString& chosen);
    void reveal() const;
    bool takesFile() const;
    QString path() const;

    PopUpButton* parameterButton_ = nullptr;
};

} // namespace vela
