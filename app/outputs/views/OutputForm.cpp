#include "views/OutputForm.h"

#include "audioui/AudioProviderChooser.h"
#include "controls/kit/HeaderStrip.h"
#include "outputs/HYWriterOutputDestination.h"
#include "shell/help/HYHelpManager.h"
#include "ui/Button.h"
#include "views/HYVideoProviderViewController.h"

namespace vela {

void addVideoChooser(Form& form, const HYWriterOutputDestinationSettings& settings, bool offersNone) {
    const auto chooser = make<HYVideoProviderViewController>();
    chooser->includeNoneMenuItem = offersNone;
    chooser->includeZoomSources = true;
    chooser->representedObject = settings.videoProvider();
    form.child(chooser);
}

void addAudioChooser(Form& form, const HYWriterOutputDestinationSettings& settings) {
    if (const auto provider = settings.audioProvider()) form.child(make<AudioProviderChooser>(provider));
}

FormRow& addShowOptions(Form& form) {
    form.gap();
    return form.row("With the show:").addCheck("Start", "startOnShowStart").addCheck("Stop", "stopOnShowEnd");
}

QWidget* helpButton(const QString& topic) {
    Button* button = symbolButton("Help", {}, "Help");
    button->setObjectName("showHelp:");
    QObject::connect(button, &Button::clicked,
                     [topic] { HYHelpManager::sharedManager().openOnlineHelpForTopic(topic); });
    return button;
}

} // namespace vela
