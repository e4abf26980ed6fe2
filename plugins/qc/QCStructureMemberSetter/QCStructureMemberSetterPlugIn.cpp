#include "composition/PlugIn.h"

namespace vela {

namespace {

// A copy with the member set. Only the levels on the way are copied; what stands there and is no dictionary gives way.
QVariantMap withMember(QVariantMap structure, const QStringList& path, const QVariant& value) {
    const QString& key = path.first();
    structure[key] = path.size() == 1 ? value : withMember(structure.value(key).toMap(), path.mid(1), value);
    return structure;
}

} // namespace

class QCStructureMemberSetterPlugIn : public Patch {
public:
    QCStructureMemberSetterPlugIn() { setValueClass(3); }

private:
    Input<Structure> inputStructure{this, "inputStructure", {}, {.name = "Structure"}};
    Input<QString> inputKeypath{this, "inputKeypath", "", {.name = "Keypath", .help = "Keys with dots between them"}};
    Output<Structure> outputStructure{this, "outputStructure", {.name = "Structure"}};

    QStringList plugInKeys() const override { return {"valueClass"}; }
    void setSerializedValue(const QVariant& value, const QString&) override { setValueClass(value.toInt()); }

    // The kind of value that is set; the port changes its type with it.
    void setValueClass(int valueClass) {
        static constexpr std::pair<PortType, const char*> classes[] = {
            {PortType::Boolean, "Boolean"}, {PortType::Index, "Index"}, {PortType::Number, "Number"},
            {PortType::String, "String"},   {PortType::Color, "Color"}, {PortType::Image, "Image"}};
        if (value_) removeInput("inputValue");
        value_ = nullptr;
        if (valueClass < 1 || valueClass > int(std::size(classes))) return;
        const auto& [type, name] = classes[valueClass - 1];
        value_ = &addInput(type, "inputValue", {.name = name});
    }

    bool execute(const Execution&) override {
        const QVariant value = value_ ? value_->variant() : QVariant();
        if (!value.isValid() || inputKeypath().isEmpty())
            outputStructure = inputStructure();
        else
            outputStructure =
                Structure(withMember(inputStructure().variant().toMap(), inputKeypath().split('.'), value));
        return true;
    }

    Port* value_ = nullptr;
};

VELA_PLUGIN(QCStructureMemberSetterPlugIn,
            {"Set Structure Member",
             "Set Structure Member allows you to create and manipulate structures of various types"})

} // namespace vela
