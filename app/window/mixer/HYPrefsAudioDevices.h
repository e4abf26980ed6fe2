#pragma once

#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"
#include "platform/ui/OutlineView.h"

namespace vela {

// The pane of the preferences in which the user adds, renames and removes the devices that other programs play into.
class HYPrefsAudioDevices : public SS_PreferencePaneProtocol, private OutlineSource {
public:
    HYPrefsAudioDevices();

protected:
    QWidget* loadView() override;

private:
    QList<Ref<Object>> childrenOf(const Ref<Object>& item) override;
    QWidget* viewFor(const Ref<Object>& item, OutlineView& outline) override;
    int heightOf(const Ref<Object>&) override { return 28; }
    void fillList();

    OutlineView* tableViewList_ = nullptr;
    QList<Ref<Object>> devices_;
    Token devicesToken_;
};

} // namespace vela
