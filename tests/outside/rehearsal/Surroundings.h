#pragma once

#include "../../../app/kinds/network/tests/Senders.h"
#include "libs/mediawriters/testservers/Servers.h"
#include "platform/media/tests/Clips.h"
#include "platform/testing/LocalServer.h"
#include "platform/testing/Ports.h"
#include "platform/testing/SilentVolume.h"
#include "platform/testing/SoundServer.h"

namespace vela::testing {

// The servers, senders and devices around the program. Each can fail at any time, and come back.
class Surroundings {
public:
    explicit Surroundings(const Clips& clips);

    // The other way round from what it is now; tells what happened.
    QString upset(size_t which);
    size_t count() const { return parts_.size(); }
    void mend();
    // As a busy machine does, for a moment.
    void holdUpSound() { sound_.stall(150); }

    const int srtPort = reservedPort(), rtspPort = reservedPort();
    int rtmpPort() const { return line_.port(); }
    // On a share that may stop to answer; empty where the system has none.
    QString sharedFilm() const { return share_.isMounted() ? share_.path("shared.mp4") : QString(); }
    QString page() const { return web_.url("/"); }

    // Of a real NDI camera; empty without another computer that it could be on.
    QString cameraName() const { return otherComputer_.isEmpty() ? QString() : "DEBIAN (Stage)"; }
    // Whether it was gone at that time of the host's clock, or may not have been found again yet.
    bool isCameraExcused(double time) const;

private:
    struct Part {
        QString name;
        std::function<void()> fail, recover;
        bool hasFailed = false;
    };
    struct Absence {
        double from, to; // by the host's clock
    };
    void add(const QString& name, const QString& command);

    RtmpServer nginx_;
    Network line_{nginx_.port()};
    SilentVolume share_;
    SoundServer sound_{SoundServer::PipeWire};
    LocalServer web_;
    const QString otherComputer_ = qEnvironmentVariable("VELA_REHEARSAL_OTHER_COMPUTER"); // runs what follows there
    std::vector<Absence> cameraAbsences_;
    std::vector<Part> parts_;
    std::map<QString, std::unique_ptr<ChildProcess>> senders_;
};

} // namespace vela::testing
