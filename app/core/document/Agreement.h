#pragma once

#include "platform/object/Object.h"

#include <QStringList>
#include <atomic>
#include <memory>

namespace vela {

class HYDocument;

// What runs in a show at one moment: the show itself, and outputs. Main thread.
class RunningParts {
public:
    RunningParts() = default; // nothing
    explicit RunningParts(const HYDocument& document);
    // Whether nothing has begun by `later`.
    bool covers(const RunningParts& later) const;

private:
    bool isShowOnAir_ = false;
    QStringList outputs_;
};

// What a show may lose: what was on air or changed when the user agreed to that. Layers are switched until the end,
// which changes nothing that is stored. Main thread.
class Agreement {
public:
    explicit Agreement(HYDocument& document);
    bool covers(HYDocument& document) const;

private:
    // Steps of undo, which have their name only at their end.
    struct Edits {
        std::atomic<bool> hasBegun = false, areThere = false;
    };

    const RunningParts running_;
    const std::shared_ptr<Edits> edits_ = std::make_shared<Edits>();
    Token begun_, ended_;
};

} // namespace vela
