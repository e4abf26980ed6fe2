#pragma once

#include "app/core/sources/repository/HYHasSourceUses.h"
#include "platform/object/WeakList.h"

namespace vela {

class HYSourceRepository;

// Finds where the sources of a repository are used, and removes them so that nothing is left pointing at them. Main
// thread.
class SourceUses {
public:
    // Uses by layers are listed before those by other sources, uses by outputs after them.
    enum class Holder { Layers, Outputs };
    struct UsedSource {
        Ref<HYSource> source;
        QList<HYSourceUse> uses;
    };
    // Asks the user whether these are to go all the same.
    using Confirmation = std::function<bool(const QList<UsedSource>&)>;

    explicit SourceUses(HYSourceRepository& repository) : repository_(repository) {}

    // Held weakly. From any thread.
    void addHolder(const Ref<HYHasSourceUses>& holder, Holder kind = Holder::Layers);
    // A source's use of itself does not count.
    QList<HYSourceUse> uses(const Ref<HYSource>& source) const;

    // Asks when some are in use, then detaches and removes all in one batch. False, and nothing has changed or been
    // registered for undo, when the user declines or this is not the main thread.
    bool tryRemove(const QList<Ref<HYSource>>& sources, const Confirmation& confirm);

private:
    HYSourceRepository& repository_;
    WeakList<HYHasSourceUses> layers_, outputs_;
};

} // namespace vela
