#include "platform/composition/Patch.h"

#include "platform/composition/CompositionLog.h"
#include "platform/data/Values.h"
#include "platform/threads/HostClock.h"

#include <algorithm>
#include <cmath>

namespace vela {

std::atomic<bool> Patch::isTimed{false};

void Execution::logMessage(const QString& text) const {
    velaLog(LogCompositions, 1, text);
}

static Port* find(const std::vector<Port*>& ports, const QString& key) {
    auto found = std::find_if(ports.begin(), ports.end(), [&](Port* port) { return port->key() == key; });
    return found == ports.end() ? nullptr : *found;
}

Port* Patch::input(const QString& key) const {
    return find(inputs_, key);
}

Port* Patch::output(const QString& key) const {
    return find(outputs_, key);
}

void Patch::setSerializedValue(const QVariant&, const QString&) {}

bool Patch::needs(const Port&) const {
    return true;
}

static const QString timeKey = QStringLiteral("_time");

Port* Patch::makeInput(const QString&) {
    return nullptr;
}

Port* Patch::addNumberedInput(std::vector<Port*>& ports, const QString& key) {
    bool isNumber = false;
    const int number = key.toInt(&isNumber);
    if (!isNumber || number < 0 || number > 255) return nullptr;
    if (int(ports.size()) <= number) ports.resize(number + 1);
    return ports[number] = &addInput(PortType::Any, key);
}

Port* Patch::inputToSet(const QString& key) {
    if (Port* port = input(key)) return port;
    if (key != timeKey) return makeInput(key);
    hasOwnTime_ = true;
    return &addInput(PortType::Any, key, {.name = QStringLiteral("Time")});
}

bool Patch::haveInputsChanged() const {
    return std::any_of(inputs_.begin(), inputs_.end(),
                       [](const Port* input) { return input->changed() && input->key() != timeKey; });
}

double Patch::time(const Execution& frame) const {
    if (!hasOwnTime_) return frame.time;
    const QVariant value = input(timeKey)->variant();
    return isNumber(value) ? value.toDouble() : frame.time;
}

// Formulas and remote control come up with any number; what is none counts as 0.
static double withinLimits(double value, const PortAttributes& attributes) {
    if (std::isnan(value)) value = 0;
    if (attributes.minimum.isValid()) value = std::max(value, attributes.minimum.toDouble());
    if (attributes.maximum.isValid()) value = std::min(value, attributes.maximum.toDouble());
    return value;
}

void Patch::run(const Execution& frame) {
    // The limits of ports that were added are for editors: such ports only pass values on.
    const auto isDeclared = [this](const Port& port) {
        return std::none_of(ownPorts_.begin(), ownPorts_.end(), [&](const auto& own) { return own.get() == &port; });
    };
    if (frame_ == frame.frame || state_ == State::Stopped) return;
    frame_ = frame.frame;
    const uint64_t begin = isTimed.load(std::memory_order_relaxed) ? hostTime() : 0;

    bool hasChanged = false;
    for (Port* input : inputs_) {
        if (input->source_ && needs(*input)) {
            if (input->sourcePatch_) input->sourcePatch_->run(frame);
            input->follow();
        }
        if (input->changed_ && input->type() == PortType::Number && isDeclared(*input))
            setNumber(*input, withinLimits(static_cast<const TypedPort<double>&>(*input), input->attributes()));
        hasChanged |= input->changed_;
    }
    if (hasChanged && frame.redraw && isDrawing()) *frame.redraw = true;
    if (hasChanged || timeMode_ == TimeMode::Idle) runGuarded(frame);
    if (begin) renderDuration_.store(hostTime() - begin, std::memory_order_relaxed);
}

void Patch::runGuarded(const Execution& frame) {
    QString failure = QStringLiteral("reported a failure");
    bool hasWorked = false;
    try {
        if (state_ == State::New) startExecution(frame);
        if (state_ != State::Running) enableExecution(frame);
        state_ = State::Running;
        hasWorked = execute(frame);
    } catch (const std::exception& exception) {
        failure = QString::fromUtf8(exception.what());
    }
    for (Port* input : inputs_) input->changed_ = false;
    if (!hasWorked && !std::exchange(hasFailed_, true))
        logComposition(QStringLiteral("Patch %1: %2").arg(name(), failure));
}

void Patch::suspend() {
    if (state_ != State::Running) return;
    state_ = State::Suspended;
    disableExecution();
}

void Patch::stop() {
    suspend();
    if (state_ == State::Suspended) stopExecution();
    state_ = State::Stopped;
}

// ------------------------------------------------------------------------------------------------------------------

template <template <typename> class Direction>
static std::unique_ptr<Port> makePort(PortType type, const QString& key, const PortAttributes& attributes) {
    switch (type) {
    case PortType::Boolean:
        return std::make_unique<Direction<bool>>(key, attributes);
    case PortType::Index:
        return std::make_unique<Direction<int>>(key, attributes);
    case PortType::Number:
        return std::make_unique<Direction<double>>(key, attributes);
    case PortType::String:
        return std::make_unique<Direction<QString>>(key, attributes);
    case PortType::Color:
        return std::make_unique<Direction<QColor>>(key, attributes);
    case PortType::Image:
        return std::make_unique<Direction<Image>>(key, attributes);
    case PortType::Structure:
        return std::make_unique<Direction<Structure>>(key, attributes);
    case PortType::Any:
        break;
    }
    return std::make_unique<Direction<QVariant>>(key, attributes);
}

Port& Patch::adopt(std::vector<Port*>& ports, std::unique_ptr<Port> port) {
    if (Port* present = find(ports, port->key())) {
        if (present->type() == port->type() || &ports == &outputs_) return *present;
        port->connect(present->sourcePatch_, present->source_);
        std::erase(ports, present);
        std::erase_if(ownPorts_, [&](const auto& own) { return own.get() == present; });
    }
    ports.push_back(port.get());
    ownPorts_.push_back(std::move(port));
    return *ports.back();
}

Port& Patch::addInput(PortType type, const QString& key, const PortAttributes& attributes) {
    return adopt(inputs_, makePort<Input>(type, key, attributes));
}

Port& Patch::addOutput(PortType type, const QString& key, const PortAttributes& attributes) {
    return adopt(outputs_, makePort<Output>(type, key, attributes));
}

void Patch::removeInput(const QString& key) {
    Port* port = input(key);
    std::erase(inputs_, port);
    std::erase_if(ownPorts_, [&](const auto& own) { return own.get() == port; });
}

} // namespace vela
