#pragma once

#include "platform/data/Bundle.h"
#include "platform/object/Result.h"

#include <memory>
#include <optional>
#include <vector>

namespace vela {

// Opens the patches that come as shared libraries: bundles "Name.plugin" with "Info.plist" and "Name.so". They stay
// loaded until the process ends. Safe from any thread.
class PlugInHost {
public:
    static PlugInHost& shared();

    // Loads the bundle and registers its patch. After an error nothing is registered.
    Result<void> load(const QString& bundlePath);
    // The bundles that were loaded, in that order.
    std::vector<Bundle> bundles() const;

private:
    struct State;
    PlugInHost();
    std::unique_ptr<State> state_;
};

// The patch classes that the bundle says it has; none when it holds no plug-in.
std::optional<QStringList> QCPlugInClassNames(const Bundle& bundle);

} // namespace vela
