#include "app/launch/preferences/HYPrefsGeneral.h"

#include "app/base/shell/diagnostics/NMDiagnostics.h"
#include "app/base/shell/settings/HYUserDefaults.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/document/HYDocumentController.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Alert.h"
#include "platform/ui/PopUpButton.h"

namespace vela {

namespace {
const bool added = addPreferencePane<HYPrefsGeneral>();
const QString bufferSizeKey = QStringLiteral("HYUserDefaultsAudioGraphBufferSizeKey");
} // namespace

HYPrefsGeneral::HYPrefsGeneral()
    : SS_PreferencePaneProtocol("General", "Settings for Fullscreen Output", "PreferencesGeneral") {
    addAction("selectAudioBufferSize:",
              [this](const ActionSender& sender) { selectAudioBufferSize(sender.representedObject.toInt()); });
}

QWidget* HYPrefsGeneral::loadView() {
    Form form(this, Form::Style::Preferences);
    form.bindTo(refOf(&UserDefaults::standard()));
    audioBufferSizePopUpButton_ = new PopUpButton;
    audioBufferSizePopUpButton_->setObjectName("audioBufferSizePopUpButton");
    audioBufferSizePopUpButton_->setAction("selectAudioBufferSize:");
    updateAudioBufferSize();
    form.row("Audio buffer size:", audioBufferSizePopUpButton_)
        .note(
            "In frames. Smaller buffers delay the sound less, larger ones spare the processor. 64 are no quicker than "
            "128, and loudspeakers drop out sooner.");
    form.gap();
    form.row("Windows:")
        .addCheck("Offer a new show when the last one closes",
                  "HYUserDefaultsNewDocumentWindowShowWhenNoDocumentsAreOpen");
    form.check("Show the recent recordings when one ends", "RecentRecordingsWindowShowAutomatically");
    form.gap();
    form.row("Diagnostics:").addCheck("Keep anonymous diagnostics", NMDiagnosticsPermission);
    return form.view();
}

void HYPrefsGeneral::updateAudioBufferSize() {
    PopUpButton& sizes = *audioBufferSizePopUpButton_;
    sizes.clear();
    for (int size : HYAudioGraph::supportedBufferSizes()) sizes.addItem(QString::number(size), size);
    const QVariant stored = HYUserDefaults::userDefaultForKey(bufferSizeKey);
    const int size = stored.isValid() ? stored.toInt() : 512;
    if (sizes.selectItemWithRepresentedObject(size)) return;
    sizes.addSeparatorItem();
    sizes.addItem(QString::number(size), size);
    sizes.selectItemWithRepresentedObject(size);
}

void HYPrefsGeneral::selectAudioBufferSize(int size) {
    if (HYDocumentController::sharedDocumentController().isOffAir()) return setAudioBufferSize(size);
    Alert alert("Change the audio buffer size while on air?",
                "The sound breaks off for about a second, also in recordings.", {"Cancel", "Change"});
    alert.beginSheet(audioBufferSizePopUpButton_->window(), [self = refOf(this), size](int response, bool) {
        if (response == Alert::SecondButton) self->setAudioBufferSize(size);
        if (self->isViewLoaded()) self->updateAudioBufferSize();
    });
}

void HYPrefsGeneral::setAudioBufferSize(int size) {
    NotificationCenter::shared().post(HYAudioGraphNotificationFrameBufferSizeChanged, this,
                                      {{"HYAudioGraphNewFrameBufferSize", size}});
    HYUserDefaults::setUserDefault(size, bufferSizeKey);
}

} // namespace vela
