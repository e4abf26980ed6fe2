#pragma once

#include "platform/composition/Patch.h"

#include <functional>
#include <map>
#include <mutex>

namespace vela {

// What a patch reaches beyond its composition, by itself.
struct PatchReach {
    enum Kind {
        Nothing,
        Pictures,
        Calls
    } kind = Nothing;       // it loads pictures from addresses and files, or calls addresses
    const char* input = ""; // the one that tells which
};

// What authors are told of a patch.
struct PatchInfo {
    QString className;           // in files
    QString category;            // "Picture", "Text", …; empty for what authors don't use themselves
    QString help;                // one sentence
    QString example = {};        // a node in authors' JSON
    QVariantMap attributes = {}; // of plug-ins: PlugInAttributeNameKey and others
    PatchReach reach = {};
};

// Makes patches by the class name that stands in a file. Each patch adds itself from its own file:
//
//     static const bool registered = PatchRegistry::add<BlurPatch>({"Blur", "Picture", "Softens a picture."});
//
// Safe from any thread.
class PatchRegistry {
public:
    using Maker = std::function<std::unique_ptr<Patch>()>;

    template <typename T> static bool add(PatchInfo info) {
        shared().add(std::move(info), [] { return std::make_unique<T>(); });
        return true;
    }
    static PatchRegistry& shared();

    // A name that is taken stays with its first owner; false.
    bool add(PatchInfo info, Maker maker);
    // Null for an unknown name.
    std::unique_ptr<Patch> make(const QString& className) const;
    std::vector<PatchInfo> patches() const; // by name
    std::optional<PatchInfo> info(const QString& className) const;

private:
    struct Entry {
        PatchInfo info;
        Maker maker;
    };
    mutable std::mutex mutex_;
    std::map<QString, Entry> entries_;
};

} // namespace vela
