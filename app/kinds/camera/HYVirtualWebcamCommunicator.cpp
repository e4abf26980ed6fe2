#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/extensions/VirtualDeviceAddOns.h"
#include "libs/foundation/BundleInformation.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Desktop.h"

#include <QCoreApplication>
#include <QFileInfo>

namespace vela {

// Tells the preferences of the virtual audio driver, which comes with the application and so is always the latest.
// There is no camera plug-in of the older kind.
class HYVirtualWebcamCommunicator : public DevicePlugIn {
public:
    void updateStatus() override { audioDriverInstalled_ = QFileInfo(path()).isExecutable(); }
    bool isInstalled() const override { return audioDriverInstalled_; }
    bool isLatest() const override { return audioDriverInstalled_; }
    QString statusMessage() const override {
        if (!isInstalled()) return QStringLiteral("Audio Driver not installed.");
        return QStringLiteral("Audio Driver %1(%2) installed").arg(shortVersionString(), bundleVersion());
    }
    void install() override {
        Alert("Virtual Audio Device", "It comes with velaCast. Install velaCast again to get it back.").show();
    }
    void remove() override {
        Alert alert("Remove Virtual Audio Device", "To remove it, delete the file " + path(), {"Open Files", "Cancel"});
        alert.style = Alert::Critical;
        alert.show([](int answer) {
            if (answer == Alert::FirstButton) revealFiles({path()});
        });
    }

protected:
    void setup() override { updateStatus(); }

private:
    static QString path() { return QCoreApplication::applicationDirPath() + "/velaCast-VirtualAudioDriver"; }
    bool audioDriverInstalled_ = false;
};

static const bool provided = LaunchSteps::provide(
    "VirtualCameras", [] { VirtualDeviceAddOns::shared().audioDriver = make<HYVirtualWebcamCommunicator>(); });

} // namespace vela
