#include "app/core/rendering/compositions/HYQCPatchProxy.h"

#include "platform/composition/Patch.h"
#include "platform/data/Values.h"
#include "platform/object/Observation.h"
#include "platform/object/UndoManager.h"
#include "platform/threads/MainThread.h"

namespace vela {

static const QString valueExtension = QStringLiteral(".value");

HYQCPatchProxy::HYQCPatchProxy(const CompositionRenderer& renderer) {
    const QVariantMap& attributes = renderer.attributes();
    const auto add = [&](std::vector<Port>& ports, QHash<QString, int>& indexes, const QString& key, QVariant value) {
        const QString type = attributes.value(key).toMap().value(PortAttributeTypeKey).toString();
        indexes.insert(key, int(ports.size()));
        ports.push_back({key, type == PortTypeIndex ? PortType::Index : PortType::Any, std::move(value)});
    };
    for (const QString& key : renderer.inputKeys()) add(inputs_, inputIndexes_, key, renderer.valueForInputKey(key));
    for (const QString& key : renderer.outputKeys()) add(outputs_, outputIndexes_, key, {});
}

QVariant HYQCPatchProxy::inputValue(const QString& key) const {
    const auto index = inputIndexes_.constFind(key);
    if (index == inputIndexes_.cend()) return {};
    std::lock_guard lock(mutex_);
    return inputs_[*index].value;
}

QVariant HYQCPatchProxy::outputValue(const QString& key) const {
    const auto index = outputIndexes_.constFind(key);
    if (index == outputIndexes_.cend()) return {};
    std::lock_guard lock(mutex_);
    return outputs_[*index].value;
}

QVariant HYQCPatchProxy::valueForUndefinedKey(const QString& key) const {
    const QString port = portKey(key);
    return outputIndexes_.contains(port) ? outputValue(port) : inputValue(port);
}

bool HYQCPatchProxy::setValue(const QVariant& value, const QString& key, bool waits) {
    const auto index = inputIndexes_.constFind(key);
    if (index == inputIndexes_.cend()) return false;
    bool observed = Observation::isObserved(*this, key);
    QVariant before; // freed outside the lock
    bool isDetached;
    const bool isFromElsewhere = ChangesFromElsewhere::areHere();
    {
        std::lock_guard lock(mutex_);
        Port& port = inputs_[*index];
        const QVariant now = port.type == PortType::Index && isNumber(value) ? integerValue(value).value_or(0) : value;
        isDetached = isDetached_;
        before = std::exchange(port.value, now);
        waits ? waiting_.push_back(*index) : enqueue(*index);
        (waits ? isWaitingEdited_ : isEdited_) |= isMainThread() && !isFromElsewhere && before != now;
        observed = observed && before != now; // 1 and 1.0 are the same
        if (observed)
            unannounced_.push_back({key, before, now, isFromElsewhere, ChangesFromElsewhere::areOvertaking()});
    }
    if (observed) announceInputChanges();
    return !isDetached;
}

void HYQCPatchProxy::enqueue(int input) {
    Port& port = inputs_[input];
    if (!std::exchange(port.isQueued, true)) queue_.push_back(input);
    port.next = port.value;
}

void HYQCPatchProxy::takeWaitingValues() {
    std::lock_guard lock(mutex_);
    for (int input : waiting_) enqueue(input);
    waiting_.clear();
    isEdited_ |= std::exchange(isWaitingEdited_, false);
}

void HYQCPatchProxy::announceInputChanges() {
    if (!isMainThread()) {
        {
            std::lock_guard lock(mutex_);
            if (std::exchange(isAnnouncementDue_, true)) return;
        }
        Queue::main().async([weak = weakOf(this)] {
            if (auto self = weak.lock()) self->announceInputChanges();
        });
        return;
    }
    // An observer that writes in turn gets here again, and goes on with what is left.
    for (std::unique_lock lock(mutex_);; lock.lock()) {
        isAnnouncementDue_ = false;
        if (unannounced_.empty()) return;
        const InputChange change = std::move(unannounced_.front());
        unannounced_.pop_front();
        lock.unlock();
        std::optional<ChangesFromElsewhere> elsewhere;
        if (change.isFromElsewhere && !ChangesFromElsewhere::areHere()) elsewhere.emplace(change.isOvertaking);
        Observation::announceChange(*this, change.key, change.before, change.now);
    }
}

void HYQCPatchProxy::setInputValuesForNextRenderCycle(CompositionRenderer& renderer) {
    {
        std::lock_guard lock(mutex_);
        for (int index : queue_) {
            inputs_[index].isQueued = false;
            taken_.emplace_back(index, std::exchange(inputs_[index].next, {}));
        }
        queue_.clear();
        hasRenderedEdit_ = std::exchange(isEdited_, false);
    }
    // Outside the lock: a picture may have to be decoded.
    for (const auto& [index, value] : taken_) renderer.setValue(value, inputs_[index].key);
    taken_.clear();
}

void HYQCPatchProxy::updateOutputValues(const CompositionRenderer& renderer) {
    std::vector<InputChange> changes;
    {
        std::lock_guard lock(mutex_);
        for (Port& port : outputs_) {
            QVariant now = renderer.valueForOutputKey(port.key);
            if (port.value == now) continue;
            changes.push_back({port.key, std::exchange(port.value, now), now});
        }
    }
    for (const auto& change : changes) Observation::announceChange(*this, change.key, change.before, change.now);
}

void HYQCPatchProxy::detach() {
    std::lock_guard lock(mutex_);
    isDetached_ = true;
}

QString HYQCPatchProxy::portKey(const QString& key) const {
    return key.endsWith(valueExtension) ? key.chopped(valueExtension.size()) : key;
}

bool HYQCPatchProxy::hasKey(const QString& key) const {
    const QString port = portKey(key);
    return inputIndexes_.contains(port) || outputIndexes_.contains(port);
}

bool HYQCPatchProxy::setValueForUndefinedKey(const QString& key, const QVariant& value) {
    const QString port = portKey(key);
    setValue(value, port);
    return inputIndexes_.contains(port);
}

QStringList HYQCPatchProxy::keyPathsAffecting(const QString& key) const {
    return key.endsWith(valueExtension) ? QStringList(portKey(key)) : QStringList();
}

} // namespace vela
