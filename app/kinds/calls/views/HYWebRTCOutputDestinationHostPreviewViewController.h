#pragma once

#include "app/window/mixer/preview/HYPreviewAudioViewController.h"
#include "platform/threads/Queue.h"

namespace vela {

class HYWebRTCOutputDestination;

// Shows the partner of an output to the host, who chooses here where and how loud that one is heard.
class HYWebRTCOutputDestinationHostPreviewViewController : public ViewController,
                                                           public HYPreviewAudioPersistenceDataSource {
public:
    explicit HYWebRTCOutputDestinationHostPreviewViewController(const Ref<HYWebRTCOutputDestination>& output);

    bool isMuted() const override;
    void setMuted(bool isMuted) override;
    QString audioDeviceUID() const override;
    void setAudioDeviceUID(const QString& uid) override;
    float audioDeviceVolume() const override;
    void setAudioDeviceVolume(float volume) override;
    void storeVolume(float) override {} // each step is kept

protected:
    QWidget* loadView() override;
    void viewWillAppear() override;
    void viewDidDisappear() override;

private:
    Ref<ViewController> makeMonitor();

    const Ref<HYWebRTCOutputDestination> output_;
    QWidget* picture_ = nullptr;
    Timer pictureTimer_;
};

} // namespace vela
