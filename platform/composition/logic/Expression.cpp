#include "composition/CompositionLog.h"
#include "composition/PatchRegistry.h"
#include "composition/logic/Formula.h"

#include <QDateTime>

namespace vela {
namespace {

// What formulas know without a connection.
QVariant environment(const QString& name, double time, const Execution& frame) {
    static const Repetition alone;
    const Repetition& repetition = frame.repetition ? *frame.repetition : alone;
    if (name == u"time") return time;
    if (name == u"now") return double(QDateTime::currentMSecsSinceEpoch()) / 1000;
    if (name == u"index") return double(repetition.index);
    if (name == u"copies") return double(repetition.count);
    if (name == u"item") return repetition.item;
    if (name == u"frameWidth") return frame.size.width();
    if (name == u"frameHeight") return frame.size.height();
    return {};
}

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
        sources_.assign(formula_->names().size(), {});
        values_.resize(sources_.size());
        if (!sources_.empty()) setTimeMode(TimeMode::Idle); // until every name has a port
    }

    // Others ask for it when they need it, also when it has to look at the clock.
    bool wantsEveryFrame() const override { return false; }

    bool execute(const Execution& frame) override {
        if (!formula_) return true;
        const double now = time(frame);
        for (size_t i = 0; i < sources_.size(); ++i) {
            const Source& source = sources_[i];
            if (!source.port) {
                const QString& name = formula_->names()[i];
                const qsizetype dot = name.indexOf(u'.');
                values_[i] = member(environment(name.left(dot), now, frame), dot < 0 ? QString() : name.mid(dot + 1));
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
            if (name == key || name.startsWith(key + u'.')) {
                if (!port) port = &addInput(PortType::Any, key);
                sources_[i] = {port, name.mid(key.size() + 1)};
            }
            isComplete &= sources_[i].port != nullptr;
        }
        if (isComplete) setTimeMode(TimeMode::None);
        return port;
    }

private:
    struct Source {
        const Port* port = nullptr;
        QString path; // the member of the port's structure
    };

    static QVariant member(const QVariant& value, const QString& path) {
        return path.isEmpty() ? value : portValue<Structure>(value).value_or(Structure()).value(path);
    }

    std::optional<Formula> formula_;
    std::vector<Source> sources_; // of each name; without a port it is something that all formulas know
    std::vector<QVariant> values_;
};

const bool registered = PatchRegistry::add<Expression>({"Expression", "Logic",
                                                        "Calculates. In JSON write \"=a + b * 2\" as the value of any "
                                                        "port instead. Each name of the formula is an input."});

} // namespace
} // namespace vela
