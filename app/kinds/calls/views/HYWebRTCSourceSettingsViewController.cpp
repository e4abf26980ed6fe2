#include "app/base/shell/help/HYHelpButton.h"
#include "app/kinds/calls/HYWebRTCSource.h"
#include "app/kinds/calls/views/CallRows.h"
#include "app/window/mixer/AudioProviderChooser.h"
#include "app/window/previews/HYVideoProviderViewController.h"
#include "app/window/sourcelist/HYSourceSettingsViewController.h"
#include "app/window/sourcelist/settings/GainRow.h"
#include "platform/ui/Views.h"

namespace vela {

class HYWebRTCSourceSettingsViewController : public HYSourceSettingsViewController {
public:
    HYWebRTCSourceSettingsViewController() {
        addAction("copyLink:", [this](const ActionSender&) { copyLink(*representedObject()); });
        addAction("renewLink:", [this](const ActionSender&) { renewLink(*representedObject()); });
        addAction("reconnect:", [this](const ActionSender&) { (void)source()->performAction("reconnect"); });
    }

private:
    QWidget* loadView() override {
        const auto guest = source<HYWebRTCSource>();
        Form form(this, Form::Style::SourceCard);
        addLinkRows(form);
        addCallStatus(form);
        addGainRow(form, guest);
        form.section("The partner sees and hears");
        const auto picture = make<HYVideoProviderViewController>();
        picture->representedObject = guest->videoProvider();
        form.child(picture);
        const auto sound = make<AudioProviderChooser>(guest->audioProviderSettings());
        sound->showAudioLevelMeter = false; // in a narrow card it would leave no room for the mix's name
        form.child(sound);
        addCallFigures(form);
        form.wide(new QWidget)
            .addButton("Reconnect", "reconnect:")
            .add(HYHelpButton::createWithHelpTopic("HYHTSourcesVelaDial"));
        return form.view();
    }
};

static const bool added = addView<HYWebRTCSource, HYWebRTCSourceSettingsViewController>();

} // namespace vela
