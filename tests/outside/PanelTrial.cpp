// An X-keys panel that the kernel takes for a real one. Runs in the virtual machine.
#include "app/remote/control/tests/ControlTest.h"
#include "platform/data/FileDescriptor.h"

#include <QProcess>
#include <fcntl.h>
#include <linux/uhid.h>
#include <unistd.h>

using namespace vela;
using namespace vela::testing;

namespace {

// One interface of an XK-24 with the unit number 7. It is plugged in while it lives.
class KernelPanel {
public:
    std::set<int> lit;
    int reports = 0;

    explicit KernelPanel(const char* place = "usb-1/input0", const QByteArray& held = QByteArray(4, 0)) : keys_(held) {
        // Consumer control, with 32 bytes in and 35 out.
        const QByteArray descriptor = QByteArray::fromHex("050c0901a101150026ff007508952009018102952309019102c0");
        uhid_event event{.type = UHID_CREATE2};
        auto& device = event.u.create2;
        qstrcpy(reinterpret_cast<char*>(device.name), "XK-24 HID");
        qstrcpy(reinterpret_cast<char*>(device.phys), place);
        std::ranges::copy(descriptor, device.rd_data);
        device.rd_size = descriptor.size();
        device.bus = BUS_USB;
        device.vendor = 0x05F3;
        device.product = 1029;
        send(event);
    }

    void setKey(int key, bool isDown) {
        keys_[key / 8] = char((keys_[key / 8] & ~(1 << key % 8)) | isDown << key % 8);
        tellKeys(0);
    }
    void press(int key) {
        setKey(key, true);
        setKey(key, false);
    }
    bool waitUntil(const std::function<bool()>& condition) {
        return spinUntil([&] { return serve(), condition(); }, 400000);
    }
    bool comesToShow(const std::set<int>& lights) {
        return waitUntil([&] { return lit == lights; });
    }
    void serve() {
        for (uhid_event event; read(file_, &event, sizeof event) > 0;) {
            if (event.type != UHID_OUTPUT) continue;
            const auto& output = event.u.output;
            ++reports;
            EXPECT_EQ(output.size, 36);
            EXPECT_EQ(output.data[0], 0);
            if (output.data[1] == 177) tellKeys(2);
            if (output.data[1] == 181)
                output.data[3] ? void(lit.insert(output.data[2])) : void(lit.erase(output.data[2]));
        }
    }

private:
    void tellKeys(char kind) {
        const QByteArray report = (QByteArray(1, 7) + kind + keys_).leftJustified(32, char(++time_));
        uhid_event event{.type = UHID_INPUT2};
        event.u.input2.size = report.size();
        std::ranges::copy(report, event.u.input2.data);
        send(event);
    }
    void send(const uhid_event& event) {
        EXPECT_TRUE(file_.write(reinterpret_cast<const char*>(&event), sizeof event));
    }

    FileDescriptor file_{open("/dev/uhid", O_RDWR | O_CLOEXEC | O_NONBLOCK)};
    QByteArray keys_;
    int time_ = 0;
};

// Not the fixture of the unit tests, which keeps real panels away.
struct RealPanel : ControlTest {
    void SetUp() override { RemoteTest::SetUp(); }
};

} // namespace

TEST_F(RealPanel, SwitchesALayerAndItsLightFollows) {
    ASSERT_EQ(QProcess::execute("modprobe", {"-a", "uhid", "hid-generic"}), 0);
    const QString layer = postLayer("lowerthirds");
    const auto desk = storeSurface("desk", {{"buttons", QVariantList{button(1, 2, 1, layer.mid(D.size() + 1))}}});
    constexpr int key = 10, red = 32 + key;

    KernelPanel keyboard("usb-1/input1");
    std::optional<KernelPanel> panel(std::in_place);
    ASSERT_TRUE(panel->waitUntil([&] { return setupOf(*show, "1029-7") != nullptr; }));
    const auto setup = setupOf(*show, "1029-7");
    EXPECT_EQ(setup->remoteDeviceName(), "XK-24 HID");
    setup->remoteSurface = desk;
    ASSERT_TRUE(panel->waitUntil([&] { return desk->buttons().size() == 1; }));

    panel->press(key);
    ASSERT_TRUE(panel->comesToShow({red}));
    EXPECT_TRUE(comesToBe(layer, "live"));

    panel.reset();
    ASSERT_TRUE(eventually([&] { return !setup->remoteDevice->isConnected(); }));
    panel.emplace("usb-2/input0", QByteArray::fromHex("00040000")); // at another port, with a finger on the key
    ASSERT_TRUE(panel->comesToShow({red}));
    panel->setKey(key, false);
    panel->press(key);
    EXPECT_TRUE(panel->comesToShow({}));
    EXPECT_TRUE(comesToBe(layer, "off"));

    get(layer + "/setLive");
    ASSERT_TRUE(panel->comesToShow({red}));
    show->close();
    EXPECT_TRUE(panel->comesToShow({}));
    keyboard.serve();
    EXPECT_EQ(keyboard.reports, 0);
    XkeysServer::shared().close();
}
