#pragma once

#include "app/window/editors/inputs/HYParameterViewController.h"

namespace vela {

class FontPanel;

// The name of a font, with its size and colour where the composition has inputs for them.
class HYParameterFontViewController : public HYParameterViewController {
public:
    using HYParameterViewController::HYParameterViewController;

    void changeFontViaPanel();
    void detach() override;

protected:
    QWidget* loadView() override;
    void viewDidDisappear() override { closePanel(); }

private:
    // The input of this font with that suffix; empty when there is none.
    QString companion(const QString& suffix) const;
    QWidget* makeNameButton();
    void addSizeField(FormRow& row);
    void addColorWell(FormRow& row);
    void closePanel();

    QPointer<FontPanel> panel_;
};

} // namespace vela
