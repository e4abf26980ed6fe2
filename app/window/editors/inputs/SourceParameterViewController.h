#pragma once

#include "app/window/editors/inputs/HYParameterViewController.h"

namespace vela {

class HYSource;
class PopUpButton;
struct SourceMenuOptions;

// The base of the editors of an input that takes a source, which the user picks from a pop-up. While that is closed and
// has not the keyboard it holds only the chosen source, so the number of the show's sources costs nothing.
class SourceParameterViewController : public HYParameterViewController {
public:
    using HYParameterViewController::HYParameterViewController;

    void rendererDidChange() override;

protected:
    Ref<HYSource> source() const;
    void setSource(const Ref<HYSource>& source);
    // From then on `rendererDidChange` is called when the input has got another source.
    PopUpButton* makePopUp();

    virtual SourceMenuOptions menuOptions() const = 0;
    // Below the sources. One of them has the tag `NoneTag`.
    virtual void addOtherItems(PopUpButton& popUp) const = 0;
    virtual void changeParameter(const ActionSender& item);
    enum { NoneTag = 99999, MissingTag = 99998 };

private:
    void updateMenu();

    PopUpButton* parameterButton_ = nullptr;
    bool listsAll_ = false;
};

// A source that is heard and not seen.
class HYParameterAudioSourceViewController : public SourceParameterViewController {
public:
    using SourceParameterViewController::SourceParameterViewController;

protected:
    QWidget* loadView() override;
    SourceMenuOptions menuOptions() const override;
    void addOtherItems(PopUpButton& popUp) const override;
    void changeParameter(const ActionSender& item) override;

private:
    enum { AddMediaTag = 1 };
    void addMediaSource();
};

} // namespace vela
