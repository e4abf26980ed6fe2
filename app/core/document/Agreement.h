#pragma once

#include "platform/object/Object.h"

#include <QStringList>
#include <atomic>
#include <memory>

namespace vela {

class HYDocument;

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

    const bool isShowOnAir_;
    const QStringList outputs_;
    const std::shared_ptr<Edits> edits_ = std::make_shared<Edits>();
    Token begun_, ended_;
};

} // namespace vela
