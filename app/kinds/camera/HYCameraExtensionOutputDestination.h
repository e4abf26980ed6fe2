#pragma once

#include "app/core/outputs/HYWriterOutputDestination.h"

namespace vela {

class HYVirtualCamera;

class HYVirtualCameraSettings : public HYWriterOutputDestinationSettings {
public:
    using HYWriterOutputDestinationSettings::HYWriterOutputDestinationSettings;

    // State of the camera, only to be read; changes on the main thread.
    Property<bool> isExtensionInstalled{this, "isExtensionInstalled"};
    Property<bool> isWatched{this, "isWatched"}; // another program reads the camera
    Property<QString> cameraName{this, "cameraName"};

    bool ready() const override { return true; } // without the extension it is a microphone alone
    Trouble missing() const override;
    QString summary() const override;
    QStringList keyPathsAffecting(const QString& key) const override;

protected:
    void setup() override;

private:
    Token statusObservation_;
};

// Is a camera and a microphone for other programs for as long as it is in an open show. They show a placeholder and are
// silent until it is started.
class HYCameraExtensionOutputDestination : public HYWriterOutputDestination {
public:
    using HYWriterOutputDestination::HYWriterOutputDestination;

    bool isAPIStartStoppable() const override { return false; }
    void videoProviderProvidesVideoFrame(HYVideoProvider& provider, const FrameSupplier& supplier) override;

protected:
    void beginRun(bool goesOn, const Done& begun) override;
    void endRun(const Error& reason, bool goesOn, const Done& ended) override;
    Details detailsOfRun() const override { return Details::Settings; }
    Ref<HYOutputDestinationSettings> makeSettings() override;
    void appear() override;
    void willLeaveShow() override;
    void willCleanUp() override;

private:
    class Microphone;
    Ref<HYVirtualCameraSettings> ownSettings() const;
    void publishCamera();
    void followTitle();
    void publishMicrophone();
    void updateRunning();
    void withdraw();

    QString identifier_; // by which other programs know the camera and, with a word before it, the microphone
    std::atomic<bool> isRunning_ = false;
    Ref<Microphone> microphone_;
    std::vector<Token> observations_;
    std::mutex mutex_; // for the camera, which the main thread exchanges
    std::shared_ptr<HYVirtualCamera> camera_;
};

// What older shows call it.
class HYVirtualWebcamWriterOutputDestination : public HYCameraExtensionOutputDestination {
public:
    using HYCameraExtensionOutputDestination::HYCameraExtensionOutputDestination;
};

} // namespace vela
