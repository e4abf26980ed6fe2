#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class Form;

class HYAVEncoderSettingsViewControllerDelegate {
public:
    virtual ~HYAVEncoderSettingsViewControllerDelegate() = default;
    virtual bool allowsVideoCodec(uint32_t codec) const = 0;
    virtual bool allowsAudioCodec(uint32_t codec) const = 0;
};

// Edits the HYAVEncoderSettings that it represents. It has no margins: it lies in an output's pane.
class HYAVEncoderSettingsViewController : public ViewController {
public:
    // Before the view is loaded. Without one no codec is offered.
    Weak<HYAVEncoderSettingsViewControllerDelegate> delegate;

protected:
    QWidget* loadView() override;

private:
    void addVideoRows(Form& form) const;
    void addAudioRows(Form& form) const;
};

} // namespace vela
