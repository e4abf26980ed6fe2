#pragma once

#include "platform/vendors/ndi/NDIRuntime.h"

namespace vela {

// The maker's runtime, which the user has installed. A function that an old version lacks does nothing.
class NDILibrary : public NDIRuntime {
public:
    // From the folders that the maker's installer names to all programs, else from where the system keeps libraries.
    // Null when there is none, or none that runs here; the log tells why.
    static std::shared_ptr<NDIRuntime> load();
    // Whether the last `load` found one that this computer's processor can't run.
    static bool isBeyondProcessor();

    QString version() const override;
    std::unique_ptr<Finder> makeFinder(bool showsLocalSources, const QString& groups,
                                       const QString& extraAddresses) override;
    std::unique_ptr<Receiver> makeReceiver(const NDISourceRecord& source, NDIBandwidth bandwidth) override;
    std::unique_ptr<Sender> makeSender(const QString& name, const QString& groups) override;

private:
    struct Functions;
    class LibraryFinder;
    class LibraryReceiver;
    class LibrarySender;

    explicit NDILibrary(void* library);

    const std::shared_ptr<const Functions> functions_;
};

} // namespace vela
