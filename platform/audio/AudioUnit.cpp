#include "platform/audio/AudioUnit.h"

#include "platform/audio/AudioDeviceUnit.h"
#include "platform/audio/AudioRenderPlan.h"
#include "platform/audio/AudioUnitClass.h"
#include "platform/threads/Realtime.h"

#include <algorithm>
#include <cmath>

namespace vela {

namespace {

constexpr uint32_t MostChannels = 256;
constexpr float LargestValue = 1e6f; // of a parameter; what is beyond would make samples infinite

bool isUsable(const AudioStreamDescription& format) {
    return format.isPcm() && format.isFloat() && format.isPlanar() && format.bitsPerChannel == 32 &&
           std::isfinite(format.sampleRate) && format.sampleRate > 0 && format.channelsPerFrame >= 1 &&
           format.channelsPerFrame <= MostChannels;
}

} // namespace

QString fourCharText(uint32_t code) {
    const char text[] = {char(code >> 24), char(code >> 16), char(code >> 8), char(code)};
    return QString::fromLatin1(text, 4);
}

std::shared_ptr<AudioUnit> AudioUnit::create(AudioUnitKind kind) {
    if (kind == AudioUnitKind::Device) return AudioDeviceUnit::create(AudioDevices::Output);
    return std::shared_ptr<AudioUnit>(new AudioUnit(kind, nullptr));
}

AudioUnit::AudioUnit(AudioUnitKind kind, std::shared_ptr<AudioRenderNetwork> network)
    : kind_(kind),
      class_(AudioUnitClass::of(kind)),
      parameters_(class_.makeParameters()),
      wiring_(std::make_unique<Wiring>()) {
    wiring_->inputs.resize(class_.inputs);
    wiring_->inputBuses.resize(class_.inputs);
    wiring_->outputBuses.resize(class_.outputs);
    wiring_->network = std::move(network);
    if (wiring_->network) return; // the graph puts the unit into it
    wiring_->network = std::make_shared<AudioRenderNetwork>();
    wiring_->network->units.push_back(this);
}

AudioUnit::~AudioUnit() = default;

AudioUnitType AudioUnit::type() const {
    return class_.type;
}

// Buses and formats

uint32_t AudioUnit::busCount(AudioScope scope) const {
    std::lock_guard lock(wiring_->network->mutex);
    return uint32_t(wiring_->buses(scope).size());
}

AudioStatus AudioUnit::setBusCount(AudioScope scope, uint32_t count) {
    if (isInRealtimeScope()) return AudioWrongThread;
    if (scope == AudioScope::Global) return AudioInvalidScope;
    const bool isInput = scope == AudioScope::Input;
    if (count < 1 || count > (isInput ? class_.maximumInputs : class_.maximumOutputs)) return AudioBadArgument;
    AudioRewiring rewiring(*wiring_->network);
    wiring_->buses(scope).resize(count);
    if (isInput) wiring_->inputs.resize(count);
    const AudioStatus status = remakeKernel();
    rewiring.publish();
    return status;
}

AudioStatus AudioUnit::format(AudioScope scope, uint32_t bus, AudioStreamDescription& format) const {
    std::lock_guard lock(wiring_->network->mutex);
    const auto& buses = wiring_->buses(scope);
    if (bus >= buses.size()) return AudioInvalidElement;
    format = buses[bus].format;
    return AudioOk;
}

AudioStatus AudioUnit::setFormat(AudioScope scope, uint32_t bus, const AudioStreamDescription& format) {
    if (isInRealtimeScope()) return AudioWrongThread;
    if (!isUsable(format)) return AudioBadFormat;
    AudioRewiring rewiring(*wiring_->network);
    if (bus >= wiring_->buses(scope).size()) return AudioInvalidElement;
    auto &inputs = wiring_->inputBuses, &outputs = wiring_->outputBuses;
    bool isNew = false;
    const auto give = [&](Wiring::Bus& to) { isNew = std::exchange(to.format, format) != format || isNew; };
    if (scope != AudioScope::Input) give(outputs[bus]);
    if (bus < inputs.size() && (scope != AudioScope::Output || !inputs[bus].isSet)) give(inputs[bus]);
    if (scope != AudioScope::Output && bus < inputs.size()) inputs[bus].isSet = true;
    if (!isNew) return AudioOk; // nobody is interrupted for that
    const AudioStatus status = remakeKernel();
    rewiring.publish();
    return status;
}

// Wiring

AudioStatus AudioUnit::setInputCallback(uint32_t bus, AudioRenderCallback callback) {
    if (isInRealtimeScope()) return AudioWrongThread;
    AudioRewiring rewiring(*wiring_->network);
    if (bus >= wiring_->inputs.size()) return AudioInvalidElement;
    auto& input = wiring_->inputs[bus];
    input.callback = callback ? std::make_shared<const AudioRenderCallback>(std::move(callback)) : nullptr;
    input.unit = nullptr;
    rewiring.publish();
    return AudioOk;
}

AudioStatus AudioUnit::connectInput(uint32_t bus, const std::shared_ptr<AudioUnit>& source, uint32_t sourceBus) {
    if (isInRealtimeScope()) return AudioWrongThread;
    if (source && sourceBus >= source->busCount(AudioScope::Output)) return AudioInvalidElement;
    if (source && source->isFedBy(this)) return AudioInvalidConnection;
    AudioRewiring rewiring(*wiring_->network);
    if (bus >= wiring_->inputs.size()) return AudioInvalidElement;
    auto& input = wiring_->inputs[bus];
    input.callback = nullptr;
    input.unit = source;
    input.bus = sourceBus;
    rewiring.publish();
    return AudioOk;
}

bool AudioUnit::isFedBy(const AudioUnit* other) const {
    if (other == this) return true;
    std::vector<std::shared_ptr<AudioUnit>> sources;
    {
        std::lock_guard lock(wiring_->network->mutex);
        for (const auto& input : wiring_->inputs)
            if (input.unit) sources.push_back(input.unit);
    }
    return std::any_of(sources.begin(), sources.end(), [&](const auto& source) { return source->isFedBy(other); });
}

// Life

AudioStatus AudioUnit::initialize() {
    if (isInRealtimeScope()) return AudioWrongThread;
    AudioRewiring rewiring(*wiring_->network);
    if (wiring_->kernel) return AudioOk;
    const AudioStatus status = remakeKernel(true);
    rewiring.publish();
    return status;
}

bool AudioUnit::isInitialized() const {
    std::lock_guard lock(wiring_->network->mutex);
    return wiring_->kernel != nullptr;
}

AudioStatus AudioUnit::remakeKernel(bool always) {
    if (!wiring_->kernel && !always) return AudioOk;
    AudioKernelSetup setup{{}, {}, wiring_->maximumFrames, parameters_};
    for (const auto& bus : wiring_->inputBuses)
        setup.inputs.push_back({bus.format.sampleRate, bus.format.channelsPerFrame});
    for (const auto& bus : wiring_->outputBuses)
        setup.outputs.push_back({bus.format.sampleRate, bus.format.channelsPerFrame});
    try {
        wiring_->kernel = makeKernel(setup);
    } catch (const std::bad_alloc&) {
        wiring_->kernel = nullptr;
        return AudioNoMemory;
    }
    return wiring_->kernel ? AudioOk : AudioBadFormat;
}

std::unique_ptr<AudioKernel> AudioUnit::makeKernel(const AudioKernelSetup& setup) {
    return class_.makeKernel(setup);
}

AudioStatus AudioUnit::start() {
    return class_.type == AudioUnitType::Output ? AudioOk : AudioInvalidProperty;
}
AudioStatus AudioUnit::stop() {
    return class_.type == AudioUnitType::Output ? AudioOk : AudioInvalidProperty;
}
bool AudioUnit::isRunning() const {
    return false;
}

// Parameters

AudioStatus AudioUnit::setParameter(const AudioParameter& parameter, float value) {
    const auto found = class_.find(parameter);
    if (!found) return AudioInvalidParameter;
    if (!(std::abs(value) <= LargestValue)) return AudioBadArgument;
    parameters_->set(found->slot, value);
    return AudioOk;
}

AudioStatus AudioUnit::parameter(const AudioParameter& parameter, float& value) const {
    const auto found = class_.find(parameter);
    if (!found) return AudioInvalidParameter;
    value = parameters_->value(found->slot);
    return AudioOk;
}

std::vector<AudioParameterInfo> AudioUnit::parameters() const {
    std::vector<AudioParameterInfo> all;
    for (const auto& family : class_.parameters)
        if (family.info.parameter.scope == AudioScope::Global && family.elements == 1) all.push_back(family.info);
    return all;
}

std::optional<AudioParameterInfo> AudioUnit::parameterInfo(const AudioParameter& parameter) const {
    const auto found = class_.find(parameter);
    return found ? std::optional(found->info) : std::nullopt;
}

AudioStatus AudioUnit::schedule(const AudioParameterEvent& event) {
    const auto found = class_.find(event.parameter);
    if (!found) return AudioInvalidParameter;
    const bool isSane = std::abs(event.startValue) <= LargestValue && std::abs(event.endValue) <= LargestValue;
    if (!found->info.canRamp || !isSane) return AudioBadArgument;
    return parameters_->schedule(event) ? AudioOk : AudioNoMemory;
}

Token AudioUnit::observeParameter(const AudioParameter& parameter, const Queue& queue,
                                  std::function<void(float)> handler) {
    const auto found = class_.find(parameter);
    if (!found) return {};
    const auto slot = found->slot;
    return parameters_->observe(slot, queue, [values = std::weak_ptr(parameters_), slot, handler = std::move(handler)] {
        if (const auto present = values.lock()) handler(present->value(slot));
    });
}

AudioStatus AudioUnit::setBypass(bool bypass) {
    if (!class_.hasBypass) return AudioInvalidProperty;
    parameters_->isBypassed = bypass;
    return AudioOk;
}

AudioStatus AudioUnit::bypass(bool& bypass) const {
    if (!class_.hasBypass) return AudioInvalidProperty;
    bypass = parameters_->isBypassed;
    return AudioOk;
}

// State

QVariantMap AudioUnit::state(const QString& presetName) const {
    QVariantMap values;
    for (const auto& info : parameters())
        values[QString::fromLatin1(info.name)] = parameters_->value(class_.find(info.parameter)->slot);
    return {{"name", presetName},
            {"type", fourCharText(uint32_t(class_.type))},
            {"subtype", fourCharText(uint32_t(kind_))},
            {"parameters", values}};
}

AudioStatus AudioUnit::restoreState(const QVariantMap& state) {
    const QVariant subtype = state.value("subtype");
    if (subtype.typeId() == QMetaType::QString && subtype.toString() != fourCharText(uint32_t(kind_)))
        return AudioBadArgument;
    const QVariantMap values = state.value("parameters").toMap();
    AudioParameterGroup together(*this);
    for (const auto& info : parameters()) {
        const QVariant value = values.value(QString::fromLatin1(info.name));
        if (isNumericVariant(value)) setParameter(info.parameter, value.toFloat());
    }
    return AudioOk;
}

AudioParameterGroup::AudioParameterGroup(AudioUnit& unit) : parameters_(*unit.parameters_) {
    parameters_.beginGroup();
}
AudioParameterGroup::~AudioParameterGroup() {
    parameters_.endGroup();
}

// Rendering

Token AudioUnit::addRenderNotification(AudioRenderNotification notification) {
    if (isInRealtimeScope() || !notification) return {};
    const auto entry = std::make_shared<const AudioRenderNotification>(std::move(notification));
    AudioRewiring rewiring(*wiring_->network);
    wiring_->notifications.push_back(entry);
    rewiring.publish();
    return Token([unit = weak_from_this(), entry] {
        const auto self = unit.lock();
        if (!self) return;
        AudioRewiring rewiring(*self->wiring_->network);
        std::erase(self->wiring_->notifications, entry);
        rewiring.publish();
    });
}

AudioStatus AudioUnit::render(uint32_t& flags, const AudioTimeStamp& time, uint32_t bus, uint32_t frames,
                              const AudioBufferList& buffers) {
    return wiring_->network->render(wiring_->node, AudioNotInitialized, flags, time, bus, frames, buffers);
}

} // namespace vela
