#include "audioui/AudioProviderChooser.h"
#include "calls/HYWebRTCSource.h"
#include "shell/help/HYHelpButton.h"
#include "ui/Views.h"
#include "views/CallRows.h"
#include "views/HYSourceSettingsViewController.h"
#include "views/HYVideoProviderViewController.h"
#include "views/settings/GainRow.h"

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
