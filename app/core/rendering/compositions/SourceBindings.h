#pragma once

#include "app/core/interfaces/RenderedSource.h"
#include "app/core/rendering/HYRenderingTarget.h"

#include <QHash>
#include <mutex>

namespace vela {

// Which source feeds which input of a renderer, and whether the sources are switched on for it. Safe from any thread;
// who only asks never waits for a source that is being switched.
class SourceBindings {
public:
    using Source = Ref<RenderedSource>;
    using Sources = QHash<QString, Source>; // by input

    // Inputs with an activation of 0 never switch their source.
    explicit SourceBindings(const QHash<QString, double>& activation) : activation_(activation) {}
    ~SourceBindings() { deactivate(); }

    Source source(const QString& inputKey) const;
    Sources sources() const;
    // Null unbinds.
    void bind(const Source& source, const QString& inputKey);
    // What owners bind when nobody has chosen.
    Source defaultSource(const QString& inputKey) const;
    void setDefaultSource(const Source& source, const QString& inputKey);
    void copyDefaults(const SourceBindings& other);

    bool shouldActivate(const QString& inputKey) const { return activation_.value(inputKey, 1) != 0; }
    // Until `deactivate`, whatever is bound works for that target. Does nothing when the sources are on already.
    void activate(HYRenderingTarget target);
    void deactivate() { moveTo(HYRenderingTargetNone); }
    bool isActive() const { return activeTarget_ != HYRenderingTargetNone; }
    void clear();

private:
    void moveTo(HYRenderingTarget target);

    const QHash<QString, double> activation_;
    std::recursive_mutex switchingMutex_; // held while sources are switched; taken before the other
    std::atomic<HYRenderingTarget> activeTarget_ = HYRenderingTargetNone;
    mutable std::mutex mutex_; // for the rest
    Sources sources_, defaultSources_;
};

} // namespace vela
