#pragma once

#include "object/Result.h"

#include <QStringList>
#include <memory>
#include <vector>

namespace vela {

// A plug-in's bundle: a folder "Name.plugin" with "Info.plist" and the library "Name.so".
struct PlugInBundle {
    QString path;
    QString version;        // CFBundleVersion
    QStringList classNames; // QCPlugInClasses
};

// Opens the patches that come as shared libraries. They stay loaded until the process ends.
class PlugInHost {
public:
    static PlugInHost& shared();

    // Loads the bundle and registers its patch. Nothing is registered after an error.
    Result<void> load(const QString& bundlePath);
    // Those loaded, in that order.
    std::vector<PlugInBundle> bundles() const;

private:
    struct State;
    PlugInHost();
    ~PlugInHost();
    std::unique_ptr<State> state_;
};

} // namespace vela
