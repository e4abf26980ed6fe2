// Small compositions for tests.
#pragma once

#include "platform/composition/Composition.h"

#include <QVariantMap>

namespace vela::testing {

// A port that leads straight through the composition; without an input or an output when that name is empty.
struct PassedPort {
    QString input, type = "number", output = {};
    QVariant value = {}; // that it begins with
};

inline QVariantMap compositionDictionary(const QList<PassedPort>& ports, const QVariantMap& attributes = {}) {
    QVariantList nodes, inputs, outputs;
    for (const PassedPort& port : ports) {
        const QString node = QString::number(nodes.size());
        QVariantMap state{{"port", QVariantMap{{"type", port.type}}}};
        if (port.value.isValid()) state["customInputPortStates"] = QVariantMap{{"input", port.value}};
        nodes.append(QVariantMap{{"class", "QCSplitter"}, {"key", node}, {"state", state}});
        if (!port.input.isEmpty()) inputs.append(QVariantMap{{"node", node}, {"port", "input"}, {"key", port.input}});
        if (!port.output.isEmpty())
            outputs.append(QVariantMap{{"node", node}, {"port", "output"}, {"key", port.output}});
    }
    QVariantMap root = attributes;
    root["rootPatch"] = QVariantMap{
        {"class", "Macro"},
        {"state", QVariantMap{{"nodes", nodes}, {"publishedInputPorts", inputs}, {"publishedOutputPorts", outputs}}}};
    return root;
}

inline CompositionRef compositionOf(const QList<PassedPort>& ports, const QVariantMap& attributes = {}) {
    return Composition::fromDictionary(compositionDictionary(ports, attributes));
}

} // namespace vela::testing
