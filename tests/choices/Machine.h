// A machine on which the devices, screens, windows and accounts can be missing that a show has chosen.
#pragma once

#include "app/core/document/tests/DocumentTest.h"
#include "app/kinds/devices/HYDeviceManager.h"
#include "app/kinds/ndi/NMMNDISettings.h"
#include "libs/accounts/NMAccountManager.h"
#include "platform/audio/SimulatedAudioDevices.h"
#include "platform/capture/SimulatedCameras.h"
#include "platform/capture/SimulatedScreens.h"
#include "platform/vendors/decklink/DeckLinkDeviceBrowser.h"
#include "platform/vendors/decklink/SimulatedDeckLink.h"
#include "platform/vendors/ndi/NDIStandIn.h"

#include <QUuid>

namespace vela::testing {

class Machine {
public:
    Machine() {
        Cameras::setShared(cameras);
        AudioDevices::setShared(sound);
        Screens::setShared(screens);
        DeckLinkDriver::setShared(cards);
        NDIRuntime::setShared(network);
        NMMNDISettings::sharedSettings().includeLocalSources = true;
        NMAccountManager::shared().accounts.clear();
    }
    // After what is there at the launch was plugged in.
    void launch() const {
        HYDeviceManager::setSharedDeviceManager(nullptr);
        HYDeviceManager::sharedDeviceManager().waitForDeviceLists();
        DeckLinkDeviceBrowser::sharedRecordBrowser().refresh();
    }
    ~Machine() {
        HYDeviceManager::setSharedDeviceManager(nullptr);
        Cameras::setShared(nullptr);
        AudioDevices::setShared(nullptr);
        Screens::setShared(nullptr);
        DeckLinkDriver::setShared(nullptr);
        DeckLinkDeviceBrowser::sharedRecordBrowser().refresh();
        NMAccountManager::shared().accounts.clear();
    }

    // None of them has a serial number, so each is known by its socket.
    void plugCamera(const QString& socket) const {
        cameras->plugIn({.identity = {.uniqueID = "webcam@" + socket, .modelID = "webcam", .localizedName = "Webcam"}});
    }
    void plugSound(const QString& name, int inputs, int outputs) const {
        sound->plugIn(
            {.uid = name, .name = name, .inputChannels = inputs, .outputChannels = outputs, .sampleRate = 48000});
    }
    void plugScreen(uint32_t id, const QString& name, const QRect& frame) const {
        QImage picture(frame.size(), QImage::Format_RGB32);
        picture.fill(Qt::gray);
        screens->setDisplay({id, name, frame}, picture);
    }
    void openWindow(uint32_t number, const QString& title) const {
        QImage picture(64, 48, QImage::Format_RGB32);
        picture.fill(Qt::white);
        screens->setWindow({number, "Slides", title, 100, {0, 0, 64, 48}, "run " + QString::number(number)}, picture);
    }
    void sendNDI(const QString& name) { senders_.push_back(network->makeSender(name, {})); }
    // At YouTube. Two channels of one name are told apart by their identifiers.
    void signIn(const QString& name, const QString& identifier) const {
        const auto account = make<NMAccount>(NMWebServiceProvider::youtube, QUuid::createUuid());
        account->userName = name;
        account->identifier = identifier;
        NMAccountManager::shared().accounts.append(account);
    }

    const std::shared_ptr<SimulatedCameras> cameras = std::make_shared<SimulatedCameras>();
    const std::shared_ptr<SimulatedAudioDevices> sound = std::make_shared<SimulatedAudioDevices>();
    const std::shared_ptr<SimulatedScreens> screens = std::make_shared<SimulatedScreens>();
    const std::shared_ptr<SimulatedDeckLink> cards = std::make_shared<SimulatedDeckLink>();
    // The shared browser keeps the first runtime.
    static inline const std::shared_ptr<NDIStandIn> network = std::make_shared<NDIStandIn>();

private:
    std::vector<std::unique_ptr<NDIRuntime::Sender>> senders_;
};

} // namespace vela::testing
