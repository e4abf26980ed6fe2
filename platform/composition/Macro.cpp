#include "platform/composition/Macro.h"

#include "platform/composition/CompositionLog.h"
#include "platform/composition/PatchBudget.h"
#include "platform/composition/PatchRegistry.h"

namespace vela {

static const bool registered = PatchRegistry::add<Macro>(
    {"Macro", "Group", "Holds patches, draws what they draw, and offers the ports that it publishes.",
     R"("badge": {"class": "Macro", "enable": "=on", "nodes": {"dot": {"class": "Ellipse"}}})"});

void Macro::complain(const PatchDescription& node, const QString& port) const {
    logComposition(
        QStringLiteral("Composition patch \"%1\" (%2) has no port \"%3\"").arg(node.name, node.className, port));
}

void Macro::build(const PatchDescriptionRef& description) {
    for (const auto& node : description->nodes) {
        nodes_.push_back(nullptr);
        if (node && PatchBudget::take()) addPatch(node);
    }
    connect(*description);
    publish(*description);
    for (const auto& node : nodes_) {
        if (!node) continue;
        if (node->wantsEveryFrame()) active_.push_back(node.get());
        if (node->isDrawing()) drawing_.push_back(static_cast<const DrawingPatch*>(node.get()));
    }
}

void Macro::addPatch(const PatchDescriptionRef& node) {
    const PatchDescription& description = *node;
    auto patch = PatchRegistry::shared().make(description.className);
    if (!patch) {
        logComposition(QStringLiteral("Composition patch class \"%1\" is unknown").arg(description.className));
        return;
    }
    patch->name_ = description.name;
    const QStringList settings = patch->plugInKeys();
    for (const QString& key : settings) {
        const QVariant value = description.settings.value(key, description.inputValues.value(key));
        if (value.isValid()) patch->setSerializedValue(value, key);
    }
    if (auto* macro = dynamic_cast<Macro*>(patch.get())) macro->build(node);
    for (auto value = description.inputValues.begin(); value != description.inputValues.end(); ++value) {
        if (Port* port = patch->inputToSet(value.key()))
            port->setDefault(*value);
        else if (!settings.contains(value.key()))
            complain(description, value.key());
    }
    nodes_.back() = std::move(patch);
}

void Macro::connect(const PatchDescription& description) {
    for (const auto& connection : description.connections) {
        Patch* source = nodes_[connection.sourceNode].get();
        Patch* destination = nodes_[connection.destinationNode].get();
        if (!source || !destination) continue;
        const Port* from = source->output(connection.sourcePort);
        Port* to = destination->inputToSet(connection.destinationPort);
        if (!from) complain(*description.nodes[connection.sourceNode], connection.sourcePort);
        if (!to) complain(*description.nodes[connection.destinationNode], connection.destinationPort);
        if (from && to) to->connect(source, from);
    }
}

void Macro::publish(const PatchDescription& description) {
    for (const auto& published : description.publishedInputs) {
        Patch* patch = nodes_[published.node].get();
        Port* inside = patch ? patch->inputToSet(published.port) : nullptr;
        if (patch && (!inside || inside->source_)) complain(*description.nodes[published.node], published.port);
        if (!inside || inside->source_) continue;
        if (input(published.key)) {
            logComposition(
                QStringLiteral("Composition group \"%1\" has a port \"%2\" of its own").arg(name(), published.key));
            continue;
        }
        Port& port = addInput(inside->type(), published.key, inside->attributes());
        port.setDefault(inside->variant());
        feed(*inside, port);
    }
    for (const auto& published : description.publishedOutputs) {
        Patch* patch = nodes_[published.node].get();
        const Port* inside = patch ? patch->output(published.port) : nullptr;
        if (patch && !inside) complain(*description.nodes[published.node], published.port);
        if (!inside || output(published.key)) continue;
        Port& port = addOutput(inside->type(), published.key, inside->attributes());
        port.connect(patch, inside);
        publishedOutputs_.push_back(&port);
    }
}

bool Macro::execute(const Execution& frame) {
    if (!enable) {
        if (std::exchange(isInsideRunning_, false))
            for (Patch* patch : subpatches()) patch->suspend();
        return true;
    }
    isInsideRunning_ = true;
    Execution inside = frame;
    inside.time = time(frame);
    runInside(inside);
    return true;
}

void Macro::runInside(const Execution& frame) {
    for (Patch* patch : active_) patch->run(frame);
    for (Port* port : publishedOutputs_) {
        port->sourcePatch_->run(frame);
        port->follow();
    }
}

void Macro::drawInside(Canvas& canvas) const {
    for (const DrawingPatch* patch : drawing_) {
        if (!patch->enable) continue;
        try {
            patch->draw(canvas);
        } catch (const std::exception& exception) {
            logComposition(QStringLiteral("Patch %1: %2").arg(patch->name(), QString::fromUtf8(exception.what())));
        }
    }
}

std::vector<Patch*> Macro::subpatches() const {
    std::vector<Patch*> patches;
    for (const auto& node : nodes_)
        if (node) patches.push_back(node.get());
    return patches;
}

void Macro::suspend() {
    for (Patch* patch : subpatches()) patch->suspend();
    DrawingPatch::suspend();
}

void Macro::stop() {
    for (Patch* patch : subpatches()) patch->stop();
    DrawingPatch::stop();
}

void Macro::resetRenderDuration() {
    for (Patch* patch : subpatches()) patch->resetRenderDuration();
    DrawingPatch::resetRenderDuration();
}

} // namespace vela
