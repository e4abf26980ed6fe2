#include "platform/composition/PatchRegistry.h"
#include "platform/data/Values.h"

namespace vela {
namespace {

PortType typeNamed(const QString& name) {
    static const std::pair<QString, PortType> types[] = {
        {"boolean", PortType::Boolean},    {"index", PortType::Index}, {"number", PortType::Number},
        {"string", PortType::String},      {"color", PortType::Color}, {"image", PortType::Image},
        {"structure", PortType::Structure}};
    for (const auto& [known, type] : types)
        if (known == name) return type;
    return PortType::Any;
}

// Stands between a published input and the patches that use it, and tells the world of the port.
class Splitter : public Patch {
public:
    QStringList plugInKeys() const override { return {QStringLiteral("port")}; }

    void setSerializedValue(const QVariant& value, const QString&) override {
        const QVariantMap port = mapValue(value).value_or(QVariantMap());
        const PortType type = typeNamed(port.value(QStringLiteral("type")).toString());
        addInput(type, inputKey,
                 {.name = port.value(QStringLiteral("name")).toString(),
                  .minimum = port.value(QStringLiteral("minimum")),
                  .maximum = port.value(QStringLiteral("maximum")),
                  .menuItems = port.value(QStringLiteral("menu")).toStringList()});
        addOutput(type, outputKey);
    }

    bool execute(const Execution&) override {
        if (!inputs().empty()) copyValue(*outputs().front(), *inputs().front());
        return true;
    }

private:
    inline static const QString inputKey = QStringLiteral("input"), outputKey = QStringLiteral("output");
};

const bool registered = PatchRegistry::add<Splitter>({"QCSplitter", {}, "Passes a value on."});

} // namespace
} // namespace vela
