#pragma once

#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"

namespace vela {

class PopUpButton;

// Settings of the whole application: the size of the sound engines' buffer.
class HYPrefsGeneral : public SS_PreferencePaneProtocol {
public:
    HYPrefsGeneral();
    // Shows the sizes on offer, and a stored one that is not among them.
    void updateAudioBufferSize();

protected:
    QWidget* loadView() override;

private:
    void selectAudioBufferSize(int size);
    void setAudioBufferSize(int size);
    PopUpButton* audioBufferSizePopUpButton_ = nullptr;
};

} // namespace vela
