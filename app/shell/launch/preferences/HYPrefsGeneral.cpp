/*
 * Builds the pane for the audio buffer size and the consent to diagnostics. Each item of the popup
 * carries its size as represented object; a choice sends an action by name, which this object
 * answers by announcing the size and then storing it. updateAudioBufferSize fills the popup from
 * the sizes that the audio graph supports and selects the stored one. The checkbox needs no such
 * path, as it is bound directly to its user default.
 */
#include "launch/preferences/HYPrefsGeneral.h"

#include "audio/graph/HYAudioGraph.h"
#include "data/UserDefaults.h"
#include "launch/windows/Labels.h"
#include "object/NotificationCenter.h"
#include "shell/diagnostics/NMDiagnostics.h"
#include "shell/settings/HYUserDefaults.h"
#include "ui/Binding.h"
#include "ui/PopUpButton.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QLabel>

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
    auto* view = new QWidget;
    auto* form = new QFormLayout(view);
    form->setContentsMargins(32, 24, 32, 24);
    form->setHorizontalSpacing(12);
    form->setVerticalSpacing(10);
    form->setLabelAlignment(Qt::AlignRight | Qt::AlignVCenter);
    audioBufferSizePopUpButton_ = new PopUpButton;
    audioBufferSizePopUpButton_->setObjectName("audioBufferSizePopUpButton");
    audioBufferSizePopUpButton_->setAction("selectAudioBufferSize:");
    // Dereferences the popup, so it can only be called once that is made.
    updateAudioBufferSize();
    form->addRow("Audio buffer size:", audioBufferSizePopUpButton_);
    QLabel* explanation =
        smallLabel("In frames. Smaller buffers delay the sound less, larger ones spare the processor.", true);
    explanation->setWordWrap(true);
    explanation->setFixedWidth(340);
    form->addRow("", explanation);

    auto* diagnostics = new QCheckBox("Keep anonymous diagnostics");
    bindControl(diagnostics, "value", refOf(&UserDefaults::standard()), NMDiagnosticsPermission);
    form->addRow("Diagnostics:", diagnostics);
    return view;
}

void HYPrefsGeneral::updateAudioBufferSize() {
    PopUpButton& sizes = *audioBufferSizePopUpButton_;
    // Starts from an empty popup, so that a repeated call doesn't double the items.
    sizes.clear();
    for (int size : HYAudioGraph::supportedBufferSizes()) sizes.addItem(QString::number(size), size);
    const QVariant stored = HYUserDefaults::userDefaultForKey(bufferSizeKey);
    // Without a stored value, 512 frames are shown; nothing is written until the user chooses.
    const int size = stored.isValid() ? stored.toInt() : 512;
    if (sizes.selectItemWithRepresentedObject(size)) return;
    // A stored size that the graph doesn't list gets an item of its own below a separator, so that
    // the popup shows the real setting and not some other size.
    sizes.addSeparatorItem();
    sizes.addItem(QString::number(size), size);
    sizes.selectItemWithRepresentedObject(size);
}

void HYPrefsGeneral::selectAudioBufferSize(int size) {
    // Goes out before the new size is stored, so observers have to read it from the notification;
    // the defaults may still hold the old one.
    NotificationCenter::shared().post(HYAudioGraphNotificationFrameBufferSizeChanged, this,
                                      {{"HYAudioGraphNewFrameBufferSize", size}});
    HYUserDefaults::setUserDefault(size, bufferSizeKey);
}

} // namespace vela
