#pragma once

#include "app/base/shell/preferences/SS_PreferencePaneProtocol.h"

namespace vela {

class Popover;

// How the application looks for new versions, and what it tells the server about this machine.
class HYPrefsSoftwareUpdate : public SS_PreferencePaneProtocol {
public:
    HYPrefsSoftwareUpdate();

    Property<bool> allowsBetaVersionUpdates{this, "allowsBetaVersionUpdates", true};
    Property<bool> showBetaVersions{this, "showBetaVersions", false};
    Property<bool> runningBetaVersion{this, "runningBetaVersion", false};
    Property<bool> enableBetaVersionOption{this, "enableBetaVersionOption", true};
    Property<QString> descriptiveText{this, "descriptiveText"};

    // What describes the machine, not the application. Reads the system, so not for the main thread.
    static QVariantList profileData();
    static QVariantList withoutApplicationEntries(const QVariantList& parameters);

protected:
    void setup() override;
    QWidget* loadView() override;

private:
    void updateDescription();
    void showDetailsWindow();
    QPointer<QWidget> detailsButton_;
    Ref<Popover> popover_;
    Token betaToken_;
};

// The profile as a table.
class HYPrefsSoftwareUpdateDetailsView : public ViewController {
public:
    QVariantList profileData;

protected:
    QWidget* loadView() override;
};

} // namespace vela
