#include "app/remote/ShowActions.h"

#include "app/core/document/HYDocument.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/HYVideoLayerSetting.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/templates/HYLayerTemplate.h"
#include "app/core/layers/templates/HYLayerTemplateRepository.h"
#include "app/core/outputs/HYOutputDestination.h"
#include "app/core/rendering/compositions/HYFilter.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/SourceControls.h"
#include "app/remote/server/RemoteExchange.h"
#include "platform/object/Try.h"

namespace vela {

Ref<HYVideoLayerSetting> currentVariant(const HYVideoLayer& layer) {
    const auto requested = layer.requestedSetting();
    return requested ? requested : layer.settingToTurnOn();
}

Result<Ref<HYVideoLayer>> createLayer(HYDocument& document, const QString& layerType, std::optional<qint64> index) {
    const auto kind =
        HYLayerTemplateRepository::sharedLayerTemplateRepository().layerTemplateForShow(refOf(&document), layerType);
    if (!kind) return apiError(422, "Unknown layer type: " + layerType);
    const qint64 count = document.layers->layers().size();
    if (auto layer =
            document.layers->insertLayerTemplate(kind, int(std::clamp<qint64>(index.value_or(count), 0, count))))
        return layer;
    return apiError(422, "Failed to create layer of type '" + layerType + "'.");
}

static Result<void> triggerSignal(HYProtocolRenderer& renderer, const QString& key, const char* owner) {
    if (!renderer.ports().signalInputKeys.contains(key))
        return apiError(404, "Signal '" + key + "' is not a signal input of this " + owner + '.');
    renderer.scheduleSignalForInputKey(key);
    return {};
}

Result<void> triggerVariantSignal(HYVideoLayerSetting& variant, const QString& signalKey) {
    return triggerSignal(variant, signalKey, "variant");
}

Result<void> triggerSourceSignal(HYSource& source, const QString& signalKey) {
    const auto composition = source.composition();
    if (!composition) return apiError(404, "This source type does not expose signals.");
    return triggerSignal(*composition, signalKey, "source");
}

Result<void> triggerFilterSignal(HYFilter& filter, const QString& signalKey) {
    return triggerSignal(filter, signalKey, "filter");
}

Result<void> performSourceAction(HYSource& source, const QString& actionName) {
    const QStringList available = source.availableActions();
    if (!available.contains(actionName))
        return apiError(404, "Action '" + actionName + "' is not available. Available: " + available.join(", "));
    const Result<void> done = source.performAction(actionName);
    if (done) return {};
    const bool hasText = done.error().userInfo().contains(ErrorDescriptionKey);
    return apiError(409, hasText ? done.error().localizedDescription() : "Action '" + actionName + "' failed.");
}

Result<void> performSourceMediaControl(HYSource& source, const QString& command) {
    if (!dynamic_cast<HYMediaControllable*>(&source))
        return apiError(409, "This source type does not support media control commands.");
    if (source.processMediaControlCommand(command)) return {};
    return apiError(409, "The source could not perform command '" + command + "'.");
}

Result<void> checkIsAPIStartStoppable(const HYOutputDestination& output) {
    if (output.isAPIStartStoppable()) return {};
    return apiError(403, "This output destination is not permitted to be started or stopped via API.");
}

Result<void> setOutputDestinationLive(HYOutputDestination& output, bool isLive) {
    TRY(checkIsAPIStartStoppable(output));
    if (output.isWanted() == isLive) return {};
    const QString subject = "Output destination '" + output.title() + "' is not ";
    if (isLive && !output.verifyStartConditions())
        return apiError(409,
                        (subject + "ready or not permitted to go live. " + output.settings->missing().text).trimmed());
    if (!isLive && !output.verifyStopConditions()) return apiError(409, subject + "permitted to end its live state.");
    isLive ? output.start() : output.stop();
    return {};
}

} // namespace vela
