#include "libs/foundation/NMSystemProfiler.h"

#include "platform/data/PropertyList.h"

#include <QDir>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vela {

class SystemProfile : public ::testing::Test {
protected:
    void write(const QString& name, const QByteArray& content) {
        const QString path = root_.filePath(name);
        QDir().mkpath(QFileInfo(path).path());
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(content);
    }
    QVariantMap item(const char* type, int index = 0) {
        for (const QVariant& entry : NMSystemProfiler::generateSystemProfileArray(root_.path()))
            if (entry.toMap().value("_dataType") == type)
                return entry.toMap().value("_items").toList().value(index).toMap();
        return {};
    }

    QTemporaryDir root_;
};

// Two sockets with two cores each, of which every one offers two threads.
TEST_F(SystemProfile, CountsCoresAndReadsTheFirmware) {
    QByteArray processors;
    for (int i = 0; i < 8; ++i)
        processors += QStringLiteral("processor\t: %1\nmodel name\t: Quick CPU\nphysical id\t: %2\ncore id\t\t: %3\n\n")
                          .arg(i)
                          .arg(i / 4)
                          .arg(i % 2)
                          .toLatin1();
    write("proc/cpuinfo", processors);
    write("proc/meminfo", "MemTotal:       16314184 kB\nMemFree: 1 kB\n");
    write("sys/class/dmi/id/product_name", "Box 9000\n");
    const QVariantMap hardware = item("SPHardwareDataType");
    EXPECT_EQ(hardware.value("number_processors"), 4);
    EXPECT_EQ(hardware.value("physical_memory"), "16 GB");
    EXPECT_EQ(hardware.value("machine_model"), "Box 9000");
    EXPECT_FALSE(hardware.contains("serial_number")) << "an unreadable number would make all machines one";
}

TEST_F(SystemProfile, ListsCardsWithTheirDisplays) {
    QByteArray edid(128, '\0');
    edid.replace(72, 18, QByteArray::fromHex("000000fc00") + "Studio 27\n   ");
    write("usr/share/misc/pci.ids",
          "# list\n1002  Other Maker\n\t2684  Wrong Card\n10de  Fast Maker\n\t2600  Old Card\n"
          "\t2684  New Card\n\t\t1043 8888  Board\n10df  Next Maker\n\t2700  Not This\n");
    write("sys/class/drm/card0/device/vendor", "0x10de\n");
    write("sys/class/drm/card0/device/device", "0x2684\n");
    write("sys/class/drm/card0/device/mem_info_vram_total", "8589934592\n");
    write("sys/class/drm/card0-DP-1/status", "connected\n");
    write("sys/class/drm/card0-DP-1/modes", "2560x1440\n1920x1080\n");
    write("sys/class/drm/card0-DP-1/edid", edid);
    write("sys/class/drm/card0-DP-2/status", "disconnected\n");
    write("sys/class/drm/card0-HDMI-A-1/status", "connected\n");
    write("sys/class/drm/card1/device/vendor", "0x10de\n");
    write("sys/class/drm/card1/device/device", "0x2700\n");

    const QVariantMap card = item("SPDisplaysDataType");
    EXPECT_EQ(card.value("sppci_model"), "Fast Maker New Card");
    EXPECT_EQ(card.value("spdisplays_vram"), "8 GB");
    const QVariantList displays = card.value("spdisplays_ndrvs").toList();
    ASSERT_EQ(displays.size(), 2);
    EXPECT_EQ(displays[0].toMap().value("_name"), "Studio 27");
    EXPECT_EQ(displays[0].toMap().value("spdisplays_resolution"), "2560 x 1440");
    EXPECT_EQ(displays[1].toMap().value("_name"), "HDMI-A-1");
    EXPECT_EQ(item("SPDisplaysDataType", 1).value("sppci_model"), "Fast Maker 2700") << "another maker's card";
}

TEST_F(SystemProfile, DescribesThisMachine) {
    const auto list = readPropertyList(NMSystemProfiler::generateSystemProfileAsXML().toUtf8());
    ASSERT_TRUE(list) << list.error().localizedDescription().toStdString();
    const QVariantMap hardware = list->root.toList().value(0).toMap().value("_items").toList().value(0).toMap();
    EXPECT_GE(hardware.value("number_processors").toInt(), 1);
}

} // namespace vela
