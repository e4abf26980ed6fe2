#include "rendering/compositions/SourceBindings.h"

#include "threads/Log.h"

namespace vela {

SourceBindings::Source SourceBindings::source(const QString& inputKey) const {
    std::lock_guard lock(mutex_);
    return sources_.value(inputKey);
}

SourceBindings::Sources SourceBindings::sources() const {
    std::lock_guard lock(mutex_);
    return sources_;
}

bool SourceBindings::bind(const Source& source, const QString& inputKey) {
    std::lock_guard lock(mutex_);
    const Source previous = sources_.value(inputKey);
    if (source == previous) return false;
    if (activeTarget_ != HYRenderingTargetNone && shouldActivate(inputKey)) {
        if (source) source->activateForRenderingTarget(activeTarget_);
        if (previous) previous->deactivateForRenderingTarget(activeTarget_);
    }
    if (source)
        sources_.insert(inputKey, source);
    else
        sources_.remove(inputKey);
    return true;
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
    std::lock_guard lock(mutex_);
    if (activeTarget_ != HYRenderingTargetNone || target == HYRenderingTargetNone) return;
    activeTarget_ = target;
    for (auto source = sources_.begin(); source != sources_.end(); ++source)
        if (shouldActivate(source.key())) source.value()->activateForRenderingTarget(target);
}

void SourceBindings::deactivate() {
    std::lock_guard lock(mutex_);
    const auto target = std::exchange(activeTarget_, HYRenderingTargetNone);
    if (target == HYRenderingTargetNone) return;
    for (auto source = sources_.begin(); source != sources_.end(); ++source)
        if (shouldActivate(source.key())) source.value()->deactivateForRenderingTarget(target);
}

void SourceBindings::clear() {
    std::lock_guard lock(mutex_);
    sources_.clear();
    defaultSources_.clear();
}

} // namespace vela
