#pragma once

#include "libs/social/testplatforms/LocalPlatform.h"

namespace vela::testing {

// A channel with its stream key, `keyOf` the user's id, and three ingest servers: "Vienna", "Berlin", which is the
// default, and "Oslo".
class LocalTwitch : public LocalPlatform {
public:
    using LocalPlatform::LocalPlatform;

private:
    void addPaths() override;
};

} // namespace vela::testing
