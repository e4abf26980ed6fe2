#include "platform/composition/Composition.h"

#include "platform/composition/CompositionLog.h"
#include "platform/composition/Macro.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"

namespace vela {

static const QString rootPatchKey = QStringLiteral("rootPatch");

CompositionRef Composition::fromFile(const QString& path) {
    const auto list = readPropertyListFile(path);
    if (list) return fromDictionary(list->root.toMap());
    logComposition(QStringLiteral("Can't read the composition %1: %2").arg(path, list.error().localizedDescription()));
    return nullptr;
}

CompositionRef Composition::fromData(const QByteArray& data) {
    const auto list = readPropertyList(data);
    if (list) return fromDictionary(list->root.toMap());
    logComposition(QStringLiteral("Can't read a composition: %1").arg(list.error().localizedDescription()));
    return nullptr;
}

// The published patches alone: enough to know the ports.
static PatchDescriptionRef withPublishedPatches(const PatchDescription& group) {
    auto result = std::make_shared<PatchDescription>(group);
    result->connections.clear();
    std::vector<bool> isNeeded(group.nodes.size());
    for (const auto& port : group.publishedInputs) isNeeded[port.node] = true;
    for (const auto& port : group.publishedOutputs) isNeeded[port.node] = true;
    for (size_t i = 0; i < group.nodes.size(); ++i)
        result->nodes[i] = isNeeded[i] ? withPublishedPatches(*group.nodes[i]) : nullptr;
    return result;
}

static QVariantMap describe(const Port& port, const QVariant& initial) {
    const PortAttributes& attributes = port.attributes();
    QVariantMap result{{PortAttributeTypeKey, portTypeName(port.type())}};
    const auto add = [&](const QString& key, const QVariant& value) {
        if (value.isValid()) result.insert(key, value);
    };
    if (!attributes.name.isEmpty()) add(PortAttributeNameKey, attributes.name);
    if (!attributes.menuItems.isEmpty())
        add(PortAttributeMenuItemsKey,
            QVariant(QVariantList(attributes.menuItems.begin(), attributes.menuItems.end())));
    add(PortAttributeMinimumValueKey, attributes.minimum);
    add(PortAttributeMaximumValueKey, attributes.maximum);
    add(PortAttributeDefaultValueKey, initial);
    return result;
}

CompositionRef Composition::fromDictionary(const QVariantMap& root) {
    const auto rootPatch = mapValue(root.value(rootPatchKey));
    if (!rootPatch) {
        logComposition(QStringLiteral("The composition \"%1\" has no root patch").arg(root.value("name").toString()));
        return nullptr;
    }
    std::shared_ptr<Composition> composition(new Composition);
    composition->rootPatch_ = PatchDescription::read(*rootPatch);
    composition->attributes_ = root;
    composition->attributes_.remove(rootPatchKey);

    Macro macro;
    macro.build(withPublishedPatches(*composition->rootPatch_));
    const QVariantMap defaults = mapValue(root.value(QStringLiteral("inputParameters"))).value_or(QVariantMap());
    const QVariantMap more = mapValue(root.value(QStringLiteral("portAttributes"))).value_or(QVariantMap());
    for (Port* port : macro.inputs()) {
        if (port == &macro.enable) continue;
        if (defaults.contains(port->key())) port->setDefault(defaults[port->key()]);
        QVariantMap attributes = describe(*port, port->defaultVariant());
        if (const QVariant menu = more.value(port->key()).toMap().value(QStringLiteral("menu")); menu.isValid())
            attributes.insert(PortAttributeMenuItemsKey, menu);
        composition->inputKeys_.append(port->key());
        composition->attributes_.insert(port->key(), attributes);
    }
    for (const Port* port : macro.outputs()) {
        composition->outputKeys_.append(port->key());
        if (!composition->inputKeys_.contains(port->key()))
            composition->attributes_.insert(port->key(), describe(*port, {}));
    }
    return composition;
}

} // namespace vela
