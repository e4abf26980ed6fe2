#include "app/window/editors/inputs/EditorChoice.h"

#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/compositions/PortProtocol.h"
#include "app/window/editors/inputs/HYParameterAccountViewController.h"
#include "app/window/editors/inputs/HYParameterFilePathViewController.h"
#include "app/window/editors/inputs/HYParameterFontViewController.h"
#include "app/window/editors/inputs/HYParameterImageViewController.h"
#include "app/window/editors/inputs/HYParameterNumberViewController.h"
#include "app/window/editors/inputs/PlainEditors.h"
#include "app/window/editors/inputs/TriggerEditors.h"
#include "platform/composition/Port.h"

namespace vela {

static bool belongsToFont(const QString& key, const QStringList& inputKeys) {
    for (const QString& suffix :
         {HYProtocolSuffixTypeFontSize, HYProtocolSuffixTypeOldFontSize, HYProtocolSuffixTypeFontColor})
        if (key.endsWith(suffix)) return inputKeys.contains(key.chopped(suffix.size()) + HYProtocolSuffixTypeFontName);
    return false;
}

Ref<HYParameterViewController> parameterControllerFor(const EditedInput& input) {
    const auto renderer = input.renderer.lock();
    const QString& key = input.key;
    if (belongsToFont(key, renderer->inputKeys())) return nullptr;

    if (key.endsWith(HYProtocolSuffixTypeFilePath) || key.endsWith(HYProtocolSuffixTypeDirectoryPath))
        return make<HYParameterFilePathViewController>(input);
    if (key.endsWith(HYProtocolSuffixTypeSignal)) return make<HYParameterSignalViewController>(input);
    if (key.endsWith(HYProtocolSuffixTypeFontName)) return make<HYParameterFontViewController>(input);
    if (key.endsWith(HYProtocolSuffixTypeMultiline)) return make<HYParameterMultiLineViewController>(input);
    if (key.endsWith(HYProtocolSuffixTypeNembaX) || key.endsWith(HYProtocolSuffixTypeNembaY))
        return make<HYParameterNembaCoordsViewController>(input);
    if (key.endsWith(HYProtocolSuffixTypeAccount)) return make<HYParameterAccountViewController>(input);

    const QString type = renderer->portType(key);
    if (type == PortTypeIndex &&
        !renderer->attributes().value(key).toMap().value(PortAttributeMenuItemsKey).toList().isEmpty())
        return make<HYParameterIndexViewController>(input);
    if (type == PortTypeNumber || type == PortTypeIndex) return make<HYParameterNumberViewController>(input);
    if (type == PortTypeString && key.endsWith(HYProtocolSuffixTypePassword))
        return make<HYParameterPasswordViewController>(input);
    if (type == PortTypeString) return make<HYParameterStringViewController>(input);
    if (type == PortTypeBoolean) return make<HYParameterBooleanViewController>(input);
    if (type == PortTypeColor) return make<HYParameterColorViewController>(input);
    if (type == PortTypeImage && key.endsWith(HYProtocolSuffixTypeAudio))
        return make<HYParameterAudioSourceViewController>(input);
    if (type == PortTypeImage) return make<HYParameterImageViewController>(input);
    return nullptr;
}

} // namespace vela
