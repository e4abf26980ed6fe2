#include "app/core/rendering/compositions/PortClasses.h"

#include "app/core/rendering/compositions/LatestComments.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "platform/composition/Composition.h"
#include "platform/composition/Port.h"
#include "platform/data/Values.h"
#include "platform/threads/Log.h"

#include <QSet>

namespace vela {

using Keys = QStringList;

static Keys withPrefix(const Keys& keys, const QString& prefix) {
    Keys result;
    for (const QString& key : keys)
        if (key.startsWith(prefix)) result.append(key);
    return result;
}

static Keys withSuffix(const Keys& keys, const QString& suffix) {
    Keys result;
    for (const QString& key : keys)
        if (key.endsWith(suffix)) result.append(key);
    return result;
}

static Keys videoInputs(const Keys& inputs) {
    Keys result;
    for (const char* ending : {"", "Image"})
        for (char letter = 'A'; letter <= 'P'; ++letter) {
            const QString key = HYProtocolInputVideoSourcePrefix + QLatin1Char(letter) + QLatin1String(ending);
            if (inputs.contains(key)) result.append(key);
        }
    return result;
}

// Signals are of use only with an input of the name that follows the prefix, and the output that holds its value.
static Keys pairedOutputs(const Composition& composition, const QString& prefix, const QString& valuePrefix,
                          const char* kind) {
    Keys result;
    for (const QString& output : withPrefix(composition.outputKeys(), prefix)) {
        const QString input = output.mid(prefix.size()), value = valuePrefix + input;
        if (composition.inputKeys().contains(input) && composition.outputKeys().contains(value))
            result.append(output);
        else
            velaLog(LogCompositions, 3,
                    QStringLiteral("Cannot create set %1 output. Composition  with '%2' does not have '%3' or '%4'")
                        .arg(QLatin1String(kind), output, input, value));
    }
    return result;
}

static QSet<QString> fedNames(const PortClasses& classes) {
    QSet<QString> names{HYProtocolInputOnAir,
                        HYProtocolInputReset,
                        HYProtocolInputSwitch,
                        HYProtocolInputPreviewMode,
                        HYProtocolInputLayerIsLive,
                        HYProtocolInputOSVersion,
                        HYProtocolInputAppVersion,
                        HYProtocolInputObscured,
                        HYProtocolInputShowIsRunning,
                        HYProtocolInputCompositedLayersImage,
                        HYProtocolInputEvents,
                        HYProtocolInputLiveComment,
                        HYProtocolInputLatestComments,
                        HYProtocolInputLeavingPictures,
                        CompositionInputPreviewModeKey,
                        HYProtocolInputKeyboardModifierShift,
                        HYProtocolInputKeyboardModifierAlternate,
                        HYProtocolInputKeyboardModifierControl,
                        HYProtocolInputKeyboardModifierCommand,
                        HYProtocolInputKeyboardModifierFunction};
    for (const QString& key : classes.sharedInputKeys) names.insert(key);
    for (const QString& key : classes.accountInputKeys) names.insert(key + HYProtocolSuffixData);
    for (const QString& key : classes.sourceInputKeys)
        for (const QString& suffix :
             {HYProtocolSuffixRemainingTime, HYProtocolSuffixType, HYProtocolSuffixName, HYProtocolSuffixIdentifier,
              HYProtocolSuffixAudioGain, HYProtocolSuffixAudioVolume, HYProtocolSuffixAudioPanning,
              HYProtocolSuffixAudioLevel0, HYProtocolSuffixAudioLevel1, HYProtocolSuffixAudioLevel0Raw,
              HYProtocolSuffixAudioLevel1Raw, HYProtocolSuffixTallyState, HYProtocolSuffixData})
            names.insert(sourceInformationKey(key, suffix));
    return names;
}

static bool isNamed(const QString& key) {
    return key == HYProtocolInputDocumentIdentifier || key == HYProtocolInputRuntimeIdentifier ||
           key == HYProtocolInputLayerIdentifier;
}

static QSet<QString> hiddenNames(const QVariantMap& attributes) {
    QSet<QString> names{HYProtocolInputAccountsTwitterConsumerKey,
                        HYProtocolInputAccountsTwitterConsumerSecret,
                        HYProtocolInputAccountsTwitterTokenKey,
                        HYProtocolInputAccountsTwitterTokenSecret,
                        HYProtocolInputAccountsInstagramTokenKey,
                        HYProtocolInputAccountsTwitchTokenKey,
                        HYProtocolInputAccountsTwitchScreenName,
                        HYProtocolInputAccountsFacebookAccessToken,
                        HYProtocolInputAccountsFacebookLiveVideoID,
                        HYProtocolInputUISnapColor,
                        HYProtocolInputFrameDuration,
                        HYProtocolInputFrameCount,
                        HYProtocolInputShowTimer,
                        HYProtocolInputShowDuration};
    const QVariantList more = listValue(attributes.value(HYProtocolPropertyHiddenInputKeys)).value_or(QVariantList());
    for (const QVariant& name : more)
        if (const auto text = stringValue(name)) names.insert(*text);
    return names;
}

PortClasses::PortClasses(const Composition& composition) {
    const Keys &inputs = composition.inputKeys(), &outputs = composition.outputKeys();
    const QVariantMap& attributes = composition.attributes();
    const auto isImage = [&](const QString& key) {
        return attributes.value(key).toMap().value(PortAttributeTypeKey) == PortTypeImage;
    };

    videoInputKeys = videoInputs(inputs);
    for (const QString& key : inputs) {
        if (!isImage(key)) {
            if (key.endsWith(HYProtocolSuffixTypeAccount)) accountInputKeys.append(key);
        } else if (key.endsWith(HYProtocolSuffixTypeAudio)) {
            audioInputKeys.append(key);
        } else if (!videoInputKeys.contains(key)) {
            imageInputKeys.append(key);
        }
    }
    sourceInputKeys = videoInputKeys + audioInputKeys + imageInputKeys;
    for (const QString& key : sourceInputKeys)
        if (const auto number = doubleValue(attributes.value(HYCompositionParameterPrefixSourceActivation + key)))
            sourceActivation.insert(key, *number);

    sharedInputKeys = withPrefix(inputs, HYProtocolInputSharedPrefix);
    sharedOutputKeys = withPrefix(outputs, HYProtocolOutputSharedPrefix);
    sourceControlOutputKeys = withPrefix(outputs, HYProtocolOutputSourceControlPrefix);
    sourcePTZControlOutputKeys = withPrefix(outputs, HYProtocolOutputSourcePTZControlPrefix);
    signalInputKeys = withSuffix(inputs, HYProtocolSuffixTypeSignal);
    fileReferenceInputKeys = withSuffix(inputs, HYProtocolSuffixTypeFilePath);
    setSignalOutputKeys = pairedOutputs(composition, HYProtocolSetSignalPrefix, HYProtocolSetPrefix, "signal");
    setAudioVolumeSignalOutputKeys = pairedOutputs(composition, HYProtocolSetAudioVolumeSignalPrefix,
                                                   HYProtocolSetAudioVolumePrefix, "Audio Volume signal");

    const QSet<QString> fed = fedNames(*this), hidden = hiddenNames(attributes);
    for (const QString& key : inputs) {
        const InputRole role = fed.contains(key)                      ? InputRole::Fed
                               : isNamed(key)                         ? InputRole::Named
                               : sourceInputKeys.contains(key)        ? InputRole::Source
                               : signalInputKeys.contains(key)        ? InputRole::Signal
                               : fileReferenceInputKeys.contains(key) ? InputRole::File
                               : accountInputKeys.contains(key)       ? InputRole::Account
                                                                      : InputRole::Value;
        roles.insert(key, role);
        const bool isHidden = role == InputRole::Fed || role == InputRole::Named || hidden.contains(key);
        (isHidden ? hiddenInputKeys : visibleInputKeys).append(key);
    }
    for (const QString& key : outputs) (isImage(key) ? imageOutputKeys : observableOutputKeys).append(key);
    const QString chosen = attributes.value(HYProtocolPropertyInputAutoSelection).toString();
    if (inputs.contains(chosen)) inputAutoSelectionInputKey = chosen;
}

} // namespace vela
