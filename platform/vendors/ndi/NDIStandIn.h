#pragma once

#include "platform/vendors/ndi/NDIRuntime.h"

#include <functional>

namespace vela {

// A runtime whose network is this process: its receivers get the frames of its senders, unchanged. A receiver that
// does not keep up loses the oldest.
class NDIStandIn : public NDIRuntime {
public:
    NDIStandIn();

    // Senders of that name are cameras that can be steered. The handler must not use this runtime.
    void makeSteerable(const QString& sourceName, std::function<void(const NDIPTZCommand&)> handler);

    // By which a sender that is made with that name is found.
    static QString sourceNameFor(const QString& name);

    // One on another computer, which may have the name of this one.
    std::unique_ptr<Sender> makeSenderAt(const QString& address, const QString& name);

    QString version() const override { return QStringLiteral("NDI stand-in"); }
    std::unique_ptr<Finder> makeFinder(bool showsLocalSources, const QString& groups,
                                       const QString& extraAddresses) override;
    std::unique_ptr<Receiver> makeReceiver(const NDISourceRecord& source, NDIBandwidth bandwidth) override;
    std::unique_ptr<Sender> makeSender(const QString& name, const QString& groups) override;

private:
    struct Network;
    class LocalFinder;
    class LocalReceiver;
    class LocalSender;

    const std::shared_ptr<Network> network_;
};

} // namespace vela
