#pragma once

#include "platform/composition/PortValue.h"

#include <memory>

namespace vela {

class Patch;

// What editors, the remote API and authors are told of a port.
struct PortAttributes {
    QString name = {}; // for people; the key when empty
    QString help = {}; // one line for authors
    QVariant minimum = {}, maximum = {};
    QStringList menuItems = {}; // the titles of 0, 1, … of an index port
};

// The texts under which a composition's `attributes` describe a port.
inline const QString PortAttributeTypeKey = QStringLiteral("QCPortAttributeTypeKey");
inline const QString PortAttributeNameKey = QStringLiteral("QCPortAttributeNameKey");
inline const QString PortAttributeDefaultValueKey = QStringLiteral("QCPortAttributeDefaultValueKey");
inline const QString PortAttributeMinimumValueKey = QStringLiteral("QCPortAttributeMinimumValueKey");
inline const QString PortAttributeMaximumValueKey = QStringLiteral("QCPortAttributeMaximumValueKey");
inline const QString PortAttributeMenuItemsKey = QStringLiteral("QCPortAttributeMenuItemsKey");
inline const QString PortTypeBoolean = QStringLiteral("QCPortTypeBoolean");
inline const QString PortTypeIndex = QStringLiteral("QCPortTypeIndex");
inline const QString PortTypeNumber = QStringLiteral("QCPortTypeNumber");
inline const QString PortTypeString = QStringLiteral("QCPortTypeString");
inline const QString PortTypeColor = QStringLiteral("QCPortTypeColor");
inline const QString PortTypeImage = QStringLiteral("QCPortTypeImage");
inline const QString PortTypeStructure = QStringLiteral("QCPortTypeStructure");
QString portTypeName(PortType type);

// A named value of a patch. Used by the thread that renders.
class Port {
public:
    virtual ~Port() = default;
    Port(const Port&) = delete;
    Port& operator=(const Port&) = delete;

    const QString& key() const { return key_; }
    PortType type() const { return type_; }
    const PortAttributes& attributes() const { return attributes_; }

    virtual QVariant variant() const = 0;
    // Converts the value. What is absent or of a foreign kind gives the default; it clears a picture or a structure.
    virtual void setVariant(const QVariant& value) = 0;
    virtual QVariant defaultVariant() const = 0;
    // Sets the default, and the value to it.
    virtual void setDefault(const QVariant& value) = 0;

    // Of an input: whether the value changed since the patch was last executed; true the first time.
    bool changed() const { return changed_; }

protected:
    Port(QString key, PortType type, PortAttributes attributes)
        : key_(std::move(key)), attributes_(std::move(attributes)), type_(type) {}
    void noteChange() {
        ++version_;
        changed_ = true;
    }

private:
    friend class Patch;
    friend class Macro;

    // From now on the value follows that of another port, which belongs to `patch` (null: it needs no running).
    void connect(Patch* patch, const Port* port);
    void follow() {
        if (seen_ == source_->version_) return;
        seen_ = source_->version_;
        take(*source_);
    }
    virtual void take(const Port& other) = 0;

    const QString key_;
    const PortAttributes attributes_;
    const PortType type_;
    bool changed_ = true;
    unsigned version_ = 1; // counts the changes
    unsigned seen_ = 0;    // the version of the source that was taken last
    Patch* sourcePatch_ = nullptr;
    const Port* source_ = nullptr;
};

template <typename T> class TypedPort : public Port {
public:
    const T& operator()() const { return value_; }
    operator const T&() const { return value_; }
    void set(T value) {
        if (isSamePortValue(value, value_)) return;
        value_ = std::move(value);
        noteChange();
    }

    QVariant variant() const override { return portVariant(value_); }
    void setVariant(const QVariant& value) override { set(portValue<T>(value).value_or(isCleared ? T() : default_)); }
    QVariant defaultVariant() const override { return portVariant(default_); }
    void setDefault(const QVariant& value) override {
        if (auto typed = portValue<T>(value)) default_ = std::move(*typed);
        set(default_);
    }

protected:
    TypedPort(const QString& key, T value, PortAttributes attributes)
        : Port(key, portTypeOf<T>(), std::move(attributes)), value_(value), default_(std::move(value)) {}

private:
    static constexpr bool isCleared = std::is_same_v<T, Image> || std::is_same_v<T, Structure>;

    void take(const Port& other) override {
        if (other.type() == portTypeOf<T>())
            set(static_cast<const TypedPort<T>&>(other)());
        else
            setVariant(other.variant());
    }

    T value_, default_;
};

// A patch declares its ports as members, in the order in which authors see them:
//
//     Input<double> radius{this, "radius", 4, {.help = "Reach of the blur", .minimum = 0}};
//     Output<Image> result{this, "image"};
template <typename T> class Input final : public TypedPort<T> {
public:
    Input(Patch* patch, const char* key, T value = T(), PortAttributes attributes = {});
    // For a port that is made later on; see Patch::addInput.
    Input(const QString& key, PortAttributes attributes) : TypedPort<T>(key, T(), std::move(attributes)) {}
};

template <typename T> class Output final : public TypedPort<T> {
public:
    Output(Patch* patch, const char* key, PortAttributes attributes = {});
    Output(const QString& key, PortAttributes attributes) : TypedPort<T>(key, T(), std::move(attributes)) {}

    void operator=(T value) { this->set(std::move(value)); }
};

} // namespace vela
