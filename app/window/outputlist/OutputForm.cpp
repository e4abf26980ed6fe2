#include "app/window/outputlist/OutputForm.h"

#include "app/base/shell/help/HYHelpManager.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/core/outputs/HYWriterOutputDestination.h"
#include "app/window/mixer/AudioProviderChooser.h"
#include "app/window/previews/HYVideoProviderViewController.h"
#include "platform/ui/Button.h"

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
