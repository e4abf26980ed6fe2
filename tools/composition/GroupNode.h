#pragma once

#include "GroupWriter.h"

namespace vela {

// One patch of a group that is being written.
struct GroupWriter::Node {
    QString name, className;
    int line = 0;
    const AuthoredJson* json = nullptr; // null for those that the writer adds
    std::unique_ptr<Patch> model;       // knows the ports
    std::unique_ptr<GroupWriter> inside;
    const AuthoredMacro* macro = nullptr;
    QVariantMap settings, inputs;

    // The port that the author means, published ones included.
    const Port* input(const QString& key) const;
    QVariantMap dictionary() const;
};

inline const QString splitterInput = QStringLiteral("input"), splitterOutput = QStringLiteral("output");

} // namespace vela
