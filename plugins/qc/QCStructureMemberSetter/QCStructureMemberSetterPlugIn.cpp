#include "platform/composition/PlugIn.h"

namespace vela {

namespace {

constexpr qsizetype longestPath = 100; // each key is a level of the structure, and of the stack

// A copy with the member set. Only the levels on the way are copied. Lists go by index, where they have such an entry;
// whatever else is no dictionary gives way to one.
QVariant withMember(const QVariant& structure, const QStringList& path, const QVariant& value) {
    if (path.isEmpty()) return value;
    const QString& key = path.first();
    if (structure.typeId() == QMetaType::QVariantList) {
        QVariantList list = structure.toList();
        bool isIndex = false;
        const int index = key.toInt(&isIndex);
        if (isIndex && index >= 0 && index < list.size()) {
            list[index] = withMember(list[index], path.mid(1), value);
            return list;
        }
    }
    QVariantMap map = structure.toMap();
    map[key] = withMember(map.value(key), path.mid(1), value);
    return map;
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
        const QStringList path = inputKeypath().split('.');
        if (!value.isValid() || inputKeypath().isEmpty() || path.size() > longestPath)
            outputStructure = inputStructure();
        else
            outputStructure.setVariant(withMember(inputStructure().variant(), path, value));
        return true;
    }

    Port* value_ = nullptr;
};

VELA_PLUGIN(QCStructureMemberSetterPlugIn,
            {"Set Structure Member",
             "Set Structure Member allows you to create and manipulate structures of various types"})

} // namespace vela
