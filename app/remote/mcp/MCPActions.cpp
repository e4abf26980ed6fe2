#include "app/remote/mcp/MCPActions.h"

#include "app/core/document/HYDocument.h"
#include "app/core/document/ShowCommands.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/layers/sets/HYLayerSet.h"
#include "app/core/outputs/HYOutputDestination.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/SourceControls.h"
#include "app/core/undo/HYUndoManager.h"
#include "app/remote/HYHTTPContextProvider.h"
#include "app/remote/ShowActions.h"
#include "app/remote/mcp/MCPListings.h"
#include "platform/data/Values.h"
#include "platform/object/Try.h"

namespace vela::mcp {

namespace {

using Provider = HYHTTPContextProvider;
using Variant = Ref<HYVideoLayerSetting>;

QString text(const Arguments& arguments, const char* key) {
    return arguments.value(key).toString();
}

Outcome success(const QString& message) {
    return QVariantMap{{"ok", true}, {"message", message}};
}

Outcome outcome(const Result<void>& done, const QString& message) {
    return done ? success(message) : done.error();
}

Result<Ref<HYDocument>> findDocument(const Arguments& arguments) {
    const QString identifier = text(arguments, "documentID");
    if (auto document = Provider::documentWithIdentifier(identifier)) return document;
    return failure("Document not found: " + identifier);
}

template <typename T>
Result<Ref<T>> findInDocument(const Arguments& arguments, const char* key, const QString& what,
                              Ref<T> (*lookup)(const Provider::Document&, const QString&)) {
    TRY(const auto document, findDocument(arguments));
    if (auto found = lookup(document, text(arguments, key))) return found;
    return failure(what + " not found: " + text(arguments, key));
}

Result<Ref<HYVideoLayer>> findLayer(const Arguments& arguments) {
    return findInDocument(arguments, "layerID", "Layer", Provider::layerFromDocument);
}

Result<Ref<HYSource>> findSource(const Arguments& arguments) {
    return findInDocument(arguments, "sourceID", "Source", Provider::sourceFromDocument);
}

Error noVariant(const Arguments& arguments) {
    return failure("Variant not found on layer '" + text(arguments, "layerID") + "'.");
}

// The one that is named, else the one that is live or about to be, else the one that goes on air next.
Result<Variant> resolveVariant(const Arguments& arguments) {
    TRY(const auto layer, findLayer(arguments));
    const Variant variant = arguments.contains("variantID")
                                ? Provider::variantFromLayer(layer, text(arguments, "variantID"))
                                : currentVariant(*layer);
    if (!variant) return noVariant(arguments);
    return variant;
}

QString subject(const HYVideoLayer& layer) {
    return "Layer '" + layer.name() + "' ";
}

} // namespace

Error failure(const QString& message) {
    return Error::describing("HYMCPServer", 1, message);
}

// ---- The show

Outcome setDocumentLive(const Arguments& arguments) {
    TRY(const auto document, findDocument(arguments));
    const QString state = text(arguments, "state");
    ShowCommands& commands = *document->commands();
    if (state == "live")
        commands.startShow();
    else if (state == "off")
        commands.stopShow();
    else if (state == "toggle")
        commands.startOrStopShow(0);
    else
        return failure("Unknown state '" + state + "'. Use 'live', 'off', or 'toggle'.");
    return success("Document '" + document->displayName() + "' state: " + state + '.');
}

Outcome setOutputDestinationLive(const Arguments& arguments) {
    TRY(const auto output, findInDocument(arguments, "outputDestinationID", "Output destination",
                                          Provider::outputDestinationFromDocument));
    TRY(checkIsAPIStartStoppable(*output));
    const QString state = text(arguments, "state");
    if (state != "live" && state != "off") return failure("Unknown state '" + state + "'. Use 'live' or 'off'.");
    return outcome(vela::setOutputDestinationLive(*output, state == "live"),
                   "Output destination '" + output->title() + (state == "live" ? "' starting." : "' stopping."));
}

Outcome recallLayerSet(const Arguments& arguments) {
    TRY(const auto set, findInDocument(arguments, "layerSetID", "Layer set", Provider::layerSetFromDocument));
    set->recall();
    return success("Layer set '" + set->name() + "' recalled.");
}

// ---- Layers

Outcome createLayer(const Arguments& arguments) {
    TRY(const auto document, findDocument(arguments));
    const QString type = text(arguments, "layerType");
    TRY(const auto created, vela::createLayer(*document, type, integerValue(arguments.value("index"))));
    HYVideoLayer& layer = *created;
    if (const QString name = text(arguments, "name"); !name.isEmpty()) layer.name = name;
    QVariantMap entry = layerEntry(layer);
    entry["type"] = type;
    entry.insert(*success(subject(layer) + "created."));
    return entry;
}

Outcome deleteLayer(const Arguments& arguments) {
    TRY(const auto layer, findLayer(arguments));
    const auto stack = layer->stack();
    const ChangesFromElsewhere canBeBroughtBack(stack->show()->undoManager());
    stack->removeLayers({int(stack->layers().indexOf(layer))});
    return success(subject(*layer) + "deleted.");
}

Outcome setLayerLive(const Arguments& arguments) {
    TRY(const auto found, findLayer(arguments));
    HYVideoLayer& layer = *found;
    const Variant named = Provider::variantFromLayer(found, text(arguments, "variantID"));
    if (arguments.contains("variantID") && !named) return failure("Variant not found: " + text(arguments, "variantID"));
    const QString state = text(arguments, "state");
    const bool toggles = state == "toggle";
    if (!toggles && state != "live" && state != "off") return failure("Unknown state '" + state + "'.");

    const Variant live = layer.requestedSetting();
    if (state == "off" || (toggles && live && (!named || named == live))) {
        layer.changeLiveSetting(nullptr);
        return success(subject(layer) + (toggles ? "toggled off." : "is off."));
    }
    const Variant target = named ? named : layer.settingToTurnOn();
    if (!target) return noVariant(arguments);
    layer.changeLiveSetting(target);
    return success(subject(layer) + (toggles ? "toggled" : "is") + " live (variant " + target->identifier() + ").");
}

Outcome cycleLayerVariants(const Arguments& arguments) {
    TRY(const auto found, findLayer(arguments));
    HYVideoLayer& layer = *found;
    const QList<Variant> variants = layer.settings();
    // A variant may still wait for the end of a frame; the next step goes on from there.
    const qsizetype current = std::max<qsizetype>(0, variants.indexOf(currentVariant(layer)));
    const qsizetype last = variants.size() - 1;
    const QHash<QString, qsizetype> places{
        {"next", current + 1}, {"previous", current + last}, {"first", 0}, {"last", last}};

    const QString direction = text(arguments, "direction");
    if (!places.contains(direction))
        return failure("Unknown direction '" + direction + "'. Use 'next', 'previous', 'first', or 'last'.");
    if (variants.isEmpty()) return failure(subject(layer) + "has no variants.");
    const int place = int(places[direction] % variants.size());
    layer.settingsController->setSelectionIndex(place);
    layer.changeLiveSetting(variants[place]);
    return success(subject(layer) + "switched to variant '" + variants[place]->name() + "'.");
}

Outcome triggerLayerSignal(const Arguments& arguments) {
    TRY(const auto variant, resolveVariant(arguments));
    const QString key = text(arguments, "signalKey");
    return outcome(triggerVariantSignal(*variant, key),
                   "Signal '" + key + "' scheduled on layer '" + variant->layer()->name() + "'.");
}

Outcome performLayerInputMediaControl(const Arguments& arguments) {
    TRY(const auto variant, resolveVariant(arguments));
    const QString key = text(arguments, "sourceInputKey"), command = text(arguments, "command");
    const auto source = std::dynamic_pointer_cast<HYSource>(variant->sourceForInputKey(key));
    if (!source) return failure("No source is connected to input '" + key + "' on this variant.");
    if (!dynamic_cast<HYMediaControllable*>(source.get()))
        return failure("The source connected to input '" + key + "' does not support media control commands.");
    return outcome(vela::performSourceMediaControl(*source, command),
                   "Command '" + command + "' sent to source on input '" + key + "'.");
}

// ---- Sources

Outcome performSourceAction(const Arguments& arguments) {
    TRY(const auto source, findSource(arguments));
    const QString action = text(arguments, "actionName");
    return outcome(vela::performSourceAction(*source, action), "Action '" + action + "' performed.");
}

Outcome performSourceMediaControl(const Arguments& arguments) {
    TRY(const auto source, findSource(arguments));
    const QString command = text(arguments, "command");
    return outcome(vela::performSourceMediaControl(*source, command),
                   "Command '" + command + "' sent to source '" + source->name() + "'.");
}

Outcome triggerSourceSignal(const Arguments& arguments) {
    TRY(const auto source, findSource(arguments));
    const QString key = text(arguments, "signalKey");
    return outcome(vela::triggerSourceSignal(*source, key),
                   "Signal '" + key + "' scheduled on source '" + source->name() + "'.");
}

Outcome triggerFilterSignal(const Arguments& arguments) {
    TRY(const auto source, findSource(arguments));
    const auto filter = Provider::filterFromSource(source, text(arguments, "filterID"));
    if (!filter) return failure("Filter not found: " + text(arguments, "filterID"));
    const QString key = text(arguments, "signalKey");
    return outcome(vela::triggerFilterSignal(*filter, key), "Signal '" + key + "' scheduled on filter.");
}

} // namespace vela::mcp
