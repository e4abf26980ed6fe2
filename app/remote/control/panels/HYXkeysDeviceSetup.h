#pragma once

#include "app/remote/control/panels/HYRemoteDeviceSetup.h"

#include <QDeadlineTimer>

namespace vela {

class HYXkeysDevice;

// Turns the changes of a surface into an X-keys panel's lights, and its keys into presses.
class HYXkeysDeviceSetup : public HYRemoteDeviceSetup {
public:
    // A wide cap lies on several keys: of a button's presses within a tenth of a second the first counts.
    bool triggerButtonAt(qint64 x, qint64 y) override;

    void didLoadButtons(const QList<HYRemoteSurface::Button>&) override;
    void didRemoveButton(const HYRemoteSurface::Button& button) override;
    void didChangeButton(const HYRemoteSurface::Button& button) override;
    void didAddButton(const HYRemoteSurface::Button& button) override { didChangeButton(button); }

private:
    Ref<HYXkeysDevice> panel() const;

    QHash<std::pair<qint64, qint64>, QDeadlineTimer> debounce_; // by a button's first cell
};

} // namespace vela
