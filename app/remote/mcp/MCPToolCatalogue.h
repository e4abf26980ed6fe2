#pragma once

#include "app/remote/mcp/MCPActions.h"

#include <QStringList>
#include <functional>

namespace vela::mcp {

struct Parameter {
    enum Kind { Text, OptionalText, OptionalInteger };
    QString name;
    QString description = {};
    Kind kind = Text;
    QStringList words = {}; // all that it may be; the tool itself refuses others
};

// What an agent is told of a tool, and what it does. Its schema and the check of its arguments follow from this.
struct Tool {
    QString name, description;
    std::vector<Parameter> parameters;
    std::function<Outcome(const Arguments&)> run; // on the main thread
};

const std::vector<Tool>& toolCatalogue();

} // namespace vela::mcp
