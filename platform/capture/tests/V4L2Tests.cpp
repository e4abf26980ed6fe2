// What the drivers of the virtual machine (tests/outside) can't show.
#include "platform/capture/v4l2/V4L2Camera.h"
#include "platform/capture/v4l2/V4L2Controls.h"
#include "platform/capture/v4l2/V4L2Unpacker.h"

#include <QBuffer>
#include <QDir>
#include <QTemporaryDir>
#include <gtest/gtest.h>

namespace vela {
namespace {

// The controls of a usual webcam, whose exposure knows two of the four entries of its menu.
struct Webcam {
    bool operator()(unsigned long request, void* argument) {
        const uint32_t id = *static_cast<uint32_t*>(argument);
        errno = EINVAL;
        if (!values.contains(id)) return false;
        if (request == VIDIOC_QUERYCTRL)
            static_cast<v4l2_queryctrl*>(argument)->type =
                id == V4L2_CID_EXPOSURE_AUTO ? V4L2_CTRL_TYPE_MENU : V4L2_CTRL_TYPE_BOOLEAN;
        if (request == VIDIOC_QUERYMENU) return static_cast<v4l2_querymenu*>(argument)->index % 2 == 1;
        if (request == VIDIOC_G_CTRL) static_cast<v4l2_control*>(argument)->value = values[id];
        if (request == VIDIOC_S_CTRL) values[id] = static_cast<v4l2_control*>(argument)->value;
        return true;
    }
    QMap<uint32_t, int> values{{V4L2_CID_EXPOSURE_AUTO, V4L2_EXPOSURE_MANUAL},
                               {V4L2_CID_FOCUS_AUTO, 1},
                               {V4L2_CID_AUTO_FOCUS_START, 0},
                               {V4L2_CID_AUTO_WHITE_BALANCE, 1}};
};

TEST(V4L2Controls, MapsModesToWhatTheDriverHas) {
    using enum CameraControl;
    Webcam webcam;
    const DriverCall driver = std::ref(webcam);
    EXPECT_EQ(readSupportedModes(driver, Exposure), QList({0, 2}));
    EXPECT_EQ(readSupportedModes(driver, Focus), QList({0, 1, 2}));
    EXPECT_EQ(readSupportedModes(driver, WhiteBalance), QList({0, 2}));
    EXPECT_TRUE(readSupportedModes(driver, Torch).isEmpty());

    EXPECT_EQ(readMode(driver, Exposure), ModeLocked);
    EXPECT_TRUE(writeMode(driver, Exposure, ModeContinuousAuto));
    EXPECT_EQ(webcam.values[V4L2_CID_EXPOSURE_AUTO], V4L2_EXPOSURE_APERTURE_PRIORITY);
    EXPECT_EQ(readMode(driver, Exposure), ModeContinuousAuto);
    EXPECT_TRUE(writeMode(driver, Focus, ModeAuto));
    EXPECT_EQ(webcam.values[V4L2_CID_FOCUS_AUTO], 0);
    EXPECT_EQ(webcam.values[V4L2_CID_AUTO_FOCUS_START], 1);
    EXPECT_FALSE(writeMode(driver, WhiteBalance, ModeAuto));
    EXPECT_EQ(readMode(driver, WhiteBalance), ModeContinuousAuto);
}

TEST(V4L2Unpacker, SkipsPaddingAndRefusesShortPictures) {
    const struct {
        uint32_t format, bytesPerLine;
        std::vector<uint8_t> bytes, expected;
    } cases[] = {
        {V4L2_PIX_FMT_YUYV, 6, {1, 2, 3, 4, 0, 0, 5, 6, 7, 8}, {2, 1, 4, 3, 6, 5, 8, 7}},
        {V4L2_PIX_FMT_UYVY, 0, {1, 2, 3, 4, 5, 6, 7, 8}, {1, 2, 3, 4, 5, 6, 7, 8}},
        {V4L2_PIX_FMT_NV12, 4, {1, 2, 0, 0, 3, 4, 0, 0, 5, 6, 0, 0}, {1, 2, 3, 4, 5, 6}},
        {V4L2_PIX_FMT_YUV420, 4, {1, 2, 0, 0, 3, 4, 0, 0, 5, 0, 6, 0}, {1, 2, 3, 4, 5, 6}},
    };
    for (auto& [format, bytesPerLine, bytes, expected] : cases) {
        V4L2Unpacker unpacker({2, 2, format, V4L2_FIELD_NONE, bytesPerLine});
        const auto picture = unpacker.unpack(bytes);
        ASSERT_TRUE(picture);
        std::vector<uint8_t> found;
        for (int i = 0; i < picture->planeCount(); ++i)
            for (int y = 0; y < picture->plane(i).height; ++y)
                std::copy_n(picture->plane(i).data + y * picture->plane(i).bytesPerRow, 4 / picture->planeCount(),
                            std::back_inserter(found));
        EXPECT_EQ(found, expected);
        EXPECT_FALSE(unpacker.unpack({bytes.data(), bytes.size() - 1}));
    }
}

TEST(V4L2Unpacker, ReadsWhatOnlySomeGrabbersSend) {
    const struct {
        uint32_t format;
        std::vector<uint8_t> bytes; // a line with one pixel, padding, and another line
        QColor expected;
    } cases[] = {{V4L2_PIX_FMT_BGR24, {0, 0, 0, 0, 10, 20, 30}, {30, 20, 10}},
                 {V4L2_PIX_FMT_RGB24, {0, 0, 0, 0, 10, 20, 30}, {10, 20, 30}},
                 {V4L2_PIX_FMT_XBGR32, {0, 0, 0, 0, 10, 20, 30, 0}, {30, 20, 10}},
                 {V4L2_PIX_FMT_RGB565, {0, 0, 0, 0, 0, 0xf8}, {255, 0, 0}}};
    for (auto& [format, bytes, expected] : cases) {
        V4L2Unpacker unpacker({1, 2, format, V4L2_FIELD_NONE, 4});
        const auto picture = unpacker.unpack(bytes);
        ASSERT_TRUE(picture);
        EXPECT_EQ(PixelBuffer::image(picture).pixelColor(0, 1), expected);
        EXPECT_FALSE(unpacker.unpack({bytes.data(), bytes.size() - 1}));
    }
}

TEST(V4L2Unpacker, BringsPackedPicturesToTheRangeOfVideo) {
    v4l2_pix_format format{2, 1, V4L2_PIX_FMT_UYVY, V4L2_FIELD_NONE, 4};
    format.quantization = V4L2_QUANTIZATION_FULL_RANGE;
    const auto picture = V4L2Unpacker(format).unpack(std::vector<uint8_t>{0, 255, 128, 0});
    ASSERT_TRUE(picture);
    const uint8_t* row = picture->row(0);
    EXPECT_EQ((std::vector<int>{row[0], row[1], row[2], row[3]}), (std::vector<int>{16, 235, 128, 16}));
}

TEST(V4L2Unpacker, DecodesJpegAlsoAfterRubbish) {
    QImage image(1280, 720, QImage::Format_RGB32);
    image.fill(QColor(200, 120, 40));
    QBuffer file;
    ASSERT_TRUE(image.save(&file, "JPEG", 95));
    const std::vector<uint8_t> jpeg(file.data().begin(), file.data().end());
    V4L2Unpacker unpacker({1280, 720, V4L2_PIX_FMT_MJPEG});
    EXPECT_FALSE(unpacker.unpack(std::vector<uint8_t>(1000, 7)));
    EXPECT_FALSE(unpacker.unpack({jpeg.data(), 100}));
    EXPECT_FALSE(unpacker.unpack({jpeg.data(), jpeg.size() / 2}));
    const auto picture = unpacker.unpack(jpeg);
    ASSERT_TRUE(picture);
    const QColor color = PixelBuffer::image(picture).pixelColor(1270, 710);
    EXPECT_NEAR(color.red(), 200, 4);
    EXPECT_NEAR(color.green(), 120, 4);
    EXPECT_NEAR(color.blue(), 40, 4);

    // Some cameras never send the mark of its end, which tells for all others that they were cut short.
    const std::vector<uint8_t> unmarked(jpeg.begin(), jpeg.end() - 2);
    V4L2Unpacker other({1280, 720, V4L2_PIX_FMT_MJPEG});
    for (int i = 0; i < 20; ++i) {
        EXPECT_FALSE(unpacker.unpack(unmarked));
        EXPECT_EQ(bool(other.unpack(unmarked)), i >= 9) << i;
    }
}

TEST(V4L2Camera, KnowsAUsbCameraByItsSerialNumberElseByItsSocket) {
    const QTemporaryDir system;
    const auto plugIn = [&](const QString& socket, const QString& node, const QByteArray& serial) {
        const QMap<QString, QByteArray> files{
            {socket + "/idVendor", "1234"},       {socket + "/idProduct", "abcd"},
            {socket + "/product", "Fine Webcam"}, {socket + "/serial", serial},
            {socket + "/removable", "fixed"},     {socket + '/' + socket + ":1.0/uevent", ""},
            {node + "/name", "Fine: Fin"},        {node + "/index", "0"}};
        for (auto [name, text] : files.asKeyValueRange()) {
            QDir().mkpath(QFileInfo(system.filePath(name)).path());
            QFile file(system.filePath(name));
            EXPECT_TRUE(file.open(QIODevice::WriteOnly));
            file.write(text + '\n');
        }
        QFile::link(system.filePath(socket + '/' + socket + ":1.0"), system.filePath(node + "/device"));
        return V4L2Camera::identify(system.filePath(node));
    };
    const auto identity = plugIn("1-2", "video4", "77");
    EXPECT_EQ(identity.uniqueID, "usb:1234:abcd/77:1.0#0");
    EXPECT_EQ(identity.otherID, "usb:1234:abcd@1-2:1.0#0");
    EXPECT_TRUE(identity.hasSerialNumber);
    EXPECT_EQ(identity.localizedName, "Fine Webcam");
    EXPECT_TRUE(identity.isBuiltIn);
    EXPECT_TRUE(QString("alsa_input.usb-1234_Fine_Webcam_77-02.analog-stereo").contains(identity.soundDeviceMark));
    EXPECT_EQ(identity.housing, QFileInfo(system.filePath("1-2")).canonicalFilePath());
    EXPECT_EQ(plugIn("1-3", "video5", "78").uniqueID, "usb:1234:abcd/78:1.0#0");

    const auto namesake = plugIn("1-4", "video6", "77");
    EXPECT_EQ(namesake.uniqueID, "usb:1234:abcd@1-4:1.0#0");
    EXPECT_FALSE(namesake.hasSerialNumber);
    EXPECT_EQ(plugIn("1-5", "video7", "").uniqueID, "usb:1234:abcd@1-5:1.0#0");
}

} // namespace
} // namespace vela
