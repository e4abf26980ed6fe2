#pragma once

#include "protocols/RenderedSource.h"
#include "rendering/HYRenderingTarget.h"

#include <QHash>
#include <mutex>

namespace vela {

// Which source feeds which input of a renderer, and whether the sources are switched on for it. Safe from any thread;
// sources are switched with the lock held.
class SourceBindings {
public:
    using Source = Ref<RenderedSource>;
    using Sources = QHash<QString, Source>; // by input

    // Inputs with an activation of 0 never switch their source.
    explicit SourceBindings(const QHash<QString, double>& activation) : activation_(activation) {}
    ~SourceBindings() { deactivate(); }

    Source source(const QString& inputKey) const;
    Sources sources() const;
    // Null unbinds. False when the input has this very source already.
    bool bind(const Source& source, const QString& inputKey);
    // What owners bind when nobody has chosen.
    Source defaultSource(const QString& inputKey) const;
    void setDefaultSource(const Source& source, const QString& inputKey);
    void copyDefaults(const SourceBindings& other);

    bool shouldActivate(const QString& inputKey) const { return activation_.value(inputKey, 1) != 0; }
    // Until `deactivate`, whatever is bound works for that target. Does nothing when the sources are on already.
    void activate(HYRenderingTarget target);
    void deactivate();
    void clear();

private:
    const QHash<QString, double> activation_;
    mutable std::recursive_mutex mutex_; // for the rest
    Sources sources_, defaultSources_;
    HYRenderingTarget activeTarget_ = HYRenderingTargetNone;
};

} // namespace vela
