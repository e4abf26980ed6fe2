#include "platform/composition/CompositionLog.h"
#include "platform/composition/PatchRegistry.h"
#include "platform/composition/logic/Formula.h"

namespace vela {
namespace {

class Expression : public Patch {
public:
    Output<QVariant> result{this, "result"};

    QStringList plugInKeys() const override { return {QStringLiteral("expression")}; }

    void setSerializedValue(const QVariant& value, const QString&) override {
        auto formula = Formula::parse(value.toString());
        if (!formula) {
            logComposition(QStringLiteral("Composition formula: %1").arg(formula.error().localizedDescription()));
            return;
        }
        formula_ = std::move(*formula);
        sources_.clear();
        for (const QString& name : formula_->names())
            sources_.push_back({nullptr, formulaSurrounding(name.section(u'.', 0, 0)), name.section(u'.', 1)});
        values_.resize(sources_.size());
        if (!sources_.empty()) setTimeMode(TimeMode::Idle); // until every name has a port
    }

    // An expression is worked out when others need it, also when it has to look at the clock.
    bool wantsEveryFrame() const override { return false; }

    bool execute(const Execution& frame) override {
        if (!formula_) return true;
        const double now = time(frame);
        for (size_t i = 0; i < sources_.size(); ++i) {
            const Source& source = sources_[i];
            if (!source.port) {
                if (source.surrounding) values_[i] = member(source.surrounding->value(now, frame), source.path);
            } else if (source.port->changed()) {
                values_[i] = member(source.port->variant(), source.path);
            }
        }
        result = formula_->evaluate(values_);
        return true;
    }

protected:
    // "panel" serves the names "panel" and "panel.width".
    Port* makeInput(const QString& key) override {
        if (!formula_) return nullptr;
        Port* port = nullptr;
        bool isComplete = true;
        for (size_t i = 0; i < sources_.size(); ++i) {
            const QString& name = formula_->names()[i];
            const bool isCloser = !sources_[i].port || sources_[i].port->key().size() < key.size();
            if (isCloser && (name == key || name.startsWith(key + u'.'))) {
                if (!port) port = &addInput(PortType::Any, key);
                sources_[i] = {port, nullptr, name.mid(key.size() + 1)};
            }
            isComplete &= sources_[i].port != nullptr;
        }
        if (isComplete) setTimeMode(TimeMode::None);
        return port;
    }

private:
    struct Source {
        const Port* port = nullptr;
        const FormulaSurrounding* surrounding = nullptr; // when there is no port
        QString path;                                    // the member of the structure
    };

    static QVariant member(const QVariant& value, const QString& path) {
        return path.isEmpty() ? value : portValue<Structure>(value).value_or(Structure()).value(path);
    }

    std::optional<Formula> formula_;
    std::vector<Source> sources_; // of each name
    std::vector<QVariant> values_;
};

const bool registered =
    PatchRegistry::add<Expression>({"Expression", "Logic",
                                    "Calculates. In JSON write \"=a + b * 2\" as the value of any "
                                    "port instead. Each name of the formula is an input.",
                                    R"("double": {"class": "Expression", "expression": "x * 2", "x": "=level"})"});

} // namespace
} // namespace vela
