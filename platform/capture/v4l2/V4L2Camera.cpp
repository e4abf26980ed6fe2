#include "platform/capture/v4l2/V4L2Camera.h"

#include "platform/capture/v4l2/V4L2Controls.h"
#include "platform/capture/v4l2/V4L2Formats.h"
#include "platform/capture/v4l2/V4L2Stream.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QRegularExpression>

namespace vela {

namespace {

QString attribute(const QString& folder, const char* name, const QString& otherwise = {}) {
    QFile file(folder + '/' + name);
    const QString text = file.open(QIODevice::ReadOnly) ? QString::fromUtf8(file.readAll()).simplified() : QString();
    return text.isEmpty() ? otherwise : text;
}

// The name that udev gives a USB device, and that sound servers take over.
QString udevName(const QString& usb) {
    QStringList words{attribute(usb, "manufacturer", attribute(usb, "idVendor")),
                      attribute(usb, "product", attribute(usb, "idProduct")), attribute(usb, "serial")};
    words.removeAll(QString());
    static const QRegularExpression other(QStringLiteral("[^A-Za-z0-9._-]"));
    return "usb-" + words.join('_').replace(other, QStringLiteral("_")) + '-';
}

// Where the folder's device hangs: a USB interface, whose parent is the camera.
QFileInfo deviceOf(const QString& folder) {
    return QFileInfo(QFileInfo(folder + "/device").canonicalFilePath());
}

QStringList hardwareOf(const QString& usb) {
    return {attribute(usb, "idVendor"), attribute(usb, "idProduct"), attribute(usb, "serial")};
}

// Whether another camera calls itself by the same number.
bool hasNamesake(const QString& folder, const QString& usb) {
    const QDir all = QFileInfo(folder).dir();
    return std::ranges::any_of(all.entryList(QDir::Dirs | QDir::NoDotAndDotDot), [&](const QString& name) {
        const QString other = deviceOf(all.filePath(name)).path();
        return other != usb && hardwareOf(other) == hardwareOf(usb);
    });
}

} // namespace

CameraIdentity V4L2Camera::identify(const QString& folder) {
    const QString name = attribute(folder, "name", QFileInfo(folder).fileName());
    CameraIdentity identity{.modelID = name, .localizedName = name};
    // What has no device behind it, as a loopback, has only its number for a place.
    const QFileInfo device = deviceOf(folder);
    const QString place = device.exists() ? device.fileName() : QFileInfo(folder).fileName();
    if (const QString usb = device.path(); device.exists() && QFile::exists(usb + "/idVendor")) {
        identity.modelID = "usb:" + attribute(usb, "idVendor") + ':' + attribute(usb, "idProduct");
        identity.localizedName = attribute(usb, "product", name); // the driver's is cut short
        identity.isBuiltIn = attribute(usb, "removable") == "fixed";
        identity.soundDeviceMark = udevName(usb);
        identity.housing = usb;
    } else if (!device.exists() && name.startsWith("velaCast")) {
        identity.modelID = VirtualDeviceModelID;
    }
    const QString part = '#' + attribute(folder, "index", QStringLiteral("0"));
    identity.uniqueID = identity.modelID + '@' + place + part;
    if (const QString serial = attribute(device.path(), "serial");
        !identity.soundDeviceMark.isEmpty() && !serial.isEmpty()) {
        identity.otherID = identity.modelID + '/' + serial + place.mid(place.indexOf(':')) + part;
        identity.hasSerialNumber = !hasNamesake(folder, device.path());
        if (identity.hasSerialNumber) identity.uniqueID.swap(identity.otherID);
    }
    return identity;
}

void V4L2Camera::examine(const V4L2Node& node) {
    if (const auto sources = readInputSources(node); sources.size() > 1) {
        int active = 0;
        node.call(VIDIOC_G_INPUT, &active);
        inputSources = sources;
        activeInputSource = sources.value(active);
    }
    using enum CameraControl;
    for (auto control : {Exposure, Focus, WhiteBalance, Torch}) {
        modes_[control] = readSupportedModes(node, control);
        modeProperty(control) = readMode(node, control);
    }
    Notices notices;
    takeOffer(offerOf(node), notices);
}

Camera::Offer V4L2Camera::offerOf(const V4L2Node& node) {
    const auto formats = readFormats(node);
    return {formats, readActiveFormat(node, formats)};
}

Result<Camera::Offer> V4L2Camera::selectInput(const QString& inputSourceID) {
    const V4L2Node node(path_);
    int input = inputSourceID.toInt();
    if (!node.isOpen() || !node.call(VIDIOC_S_INPUT, &input)) return cameraError();
    return offerOf(node);
}

Result<void> V4L2Camera::applyMode(CameraControl control, int mode) {
    const V4L2Node node(path_);
    return node.isOpen() ? writeMode(node, control, mode) : cameraError();
}

Result<void> V4L2Camera::capture(CaptureRun& run, const CameraFormat& format, MediaTime frameDuration) {
    const V4L2Node node(path_);
    if (!node.isOpen()) return cameraError();
    if (int input = activeInputSource().inputSourceID.toInt(); !inputSources().isEmpty())
        node.call(VIDIOC_S_INPUT, &input); // another program may have chosen another
    V4L2Stream stream(node);
    const auto started = stream.start(format, frameDuration);
    return started ? stream.deliverTo(run) : started;
}

} // namespace vela
