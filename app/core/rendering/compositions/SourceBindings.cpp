#include "app/core/rendering/compositions/SourceBindings.h"

#include "platform/threads/Log.h"

namespace vela {

SourceBindings::Source SourceBindings::source(const QString& inputKey) const {
    std::lock_guard lock(mutex_);
    return sources_.value(inputKey);
}

SourceBindings::Sources SourceBindings::sources() const {
    std::lock_guard lock(mutex_);
    return sources_;
}

void SourceBindings::bind(const Source& source, const QString& inputKey) {
    std::lock_guard switching(switchingMutex_);
    const Source previous = this->source(inputKey);
    if (source == previous) return;
    const HYRenderingTarget target = activeTarget_;
    const bool switches = target != HYRenderingTargetNone && shouldActivate(inputKey);
    if (switches && source) source->activateForRenderingTarget(target);
    {
        std::lock_guard lock(mutex_);
        if (source)
            sources_.insert(inputKey, source);
        else
            sources_.remove(inputKey);
    }
    if (switches && previous) previous->deactivateForRenderingTarget(target);
}

SourceBindings::Source SourceBindings::defaultSource(const QString& inputKey) const {
    std::lock_guard lock(mutex_);
    return defaultSources_.value(inputKey);
}

void SourceBindings::setDefaultSource(const Source& source, const QString& inputKey) {
    std::lock_guard lock(mutex_);
    if (defaultSources_.contains(inputKey))
        logMessage(QStringLiteral("WARNING: A default source has been set for the input key ‘%1‘ already. Make sure to "
                                  "only set it once!")
                       .arg(inputKey));
    if (source)
        defaultSources_.insert(inputKey, source);
    else
        defaultSources_.remove(inputKey);
}

void SourceBindings::copyDefaults(const SourceBindings& other) {
    Sources defaults;
    {
        std::lock_guard lock(other.mutex_);
        defaults = other.defaultSources_;
    }
    std::lock_guard lock(mutex_);
    defaultSources_ = defaults;
}

void SourceBindings::activate(HYRenderingTarget target) {
    std::lock_guard switching(switchingMutex_);
    if (!isActive()) moveTo(target);
}

void SourceBindings::moveTo(HYRenderingTarget target) {
    std::lock_guard switching(switchingMutex_);
    const HYRenderingTarget before = activeTarget_.exchange(target);
    if (before == target) return;
    const Sources bound = sources();
    for (auto source = bound.begin(); source != bound.end(); ++source) {
        if (!shouldActivate(source.key())) continue;
        if (target != HYRenderingTargetNone) source.value()->activateForRenderingTarget(target);
        if (before != HYRenderingTargetNone) source.value()->deactivateForRenderingTarget(before);
    }
}

void SourceBindings::clear() {
    Sources sources, defaultSources; // freed outside the lock
    std::lock_guard lock(mutex_);
    sources.swap(sources_);
    defaultSources.swap(defaultSources_);
}

} // namespace vela
