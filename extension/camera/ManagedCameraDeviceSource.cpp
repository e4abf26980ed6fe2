#include "extension/camera/ManagedCameraDeviceSource.h"

#include "extension/camera/LoopbackPort.h"
#include "extension/camera/PipeWirePort.h"
#include "platform/data/Bundle.h"
#include "platform/frames/PixelConversion.h"
#include "platform/threads/HostClock.h"

#include <QPainter>
#include <QSvgRenderer>
#include <QUuid>
#include <QtEndian>

namespace vela {

namespace {

QString identifierOf(const QString& id) {
    const QUuid given(id);
    return (given.isNull() ? QUuid::createUuid() : given).toString(QUuid::WithoutBraces).toUpper();
}

void convertToYUYV(const PixelBuffer& picture, QByteArray& bytes) {
    const int row = picture.width() * 2;
    bytes.resize(qsizetype(row) * picture.height());
    const auto uyvy =
        PixelBuffer::wrap(picture.size(), PixelFormat::UYVY,
                          {{reinterpret_cast<uint8_t*>(bytes.data()), picture.width(), picture.height(), row}}, {});
    uyvy->attachments.yCbCrMatrix = QStringLiteral("601"); // what readers take a webcam's to be
    convertPixels(picture, *uyvy);
    qbswap<2>(bytes.constData(), bytes.size() / 2, bytes.data());
}

// Mirrored, as meeting programs show people their own camera.
QByteArray placeholderOf(QSize size) {
    QImage image(size, QImage::Format_RGB32);
    image.fill(Qt::black);
    QPainter painter(&image);
    QSvgRenderer(Bundle::main().resource("DefaultImage", "svg", "images/pictures")).render(&painter);
    painter.end();
    QByteArray bytes;
    convertToYUYV(*PixelBuffer::fromImage(image.mirrored(true, false)), bytes);
    return bytes;
}

} // namespace

bool ManagedCameraDeviceSource::canShow(const HYVirtualCameraBase& record) {
    const auto isSide = [](int side) { return side >= 2 && side <= 8192; };
    return isSide(record.pixelWidth) && record.pixelWidth % 2 == 0 && isSide(record.pixelHeight) &&
           record.frameRate >= 1 && record.frameRate <= 240;
}

ManagedCameraDeviceSource::ManagedCameraDeviceSource(const HYVirtualCameraBase& record)
    : deviceID(identifierOf(record.id)),
      virtualCamera_(record),
      placeholder_(placeholderOf(record.size())),
      timer_(
          1.0 / record.frameRate, [this](uint64_t) { tick(); }, [this](uint64_t) { tick(); }, "timerQueue") {
    timer_.startTimer();
}

ManagedCameraDeviceSource::~ManagedCameraDeviceSource() {
    timer_.stopTimerSync();
    if (loopback_) loopback_->send(placeholder_); // who still reads keeps the last picture
}

void ManagedCameraDeviceSource::tick() {
    std::lock_guard lock(mutex_);
    openPorts();
    const bool hadReaders = loopback_->hasReaders();
    streamingCounter_ = loopback_->countReaders() + pipeWire_->countReaders();
    // The driver begins with the last picture when somebody comes, which may be another meeting days later.
    if (hadReaders && !loopback_->hasReaders()) loopback_->send(placeholder_);
    if (streamingSinkCounter_ == 0) send(placeholder_);
}

// The user may load the driver, or start the server, at any time.
void ManagedCameraDeviceSource::openPorts() {
    if (hostSeconds() < nextOpening_) return;
    nextOpening_ = hostSeconds() + 1;
    if (!loopback_ || !loopback_->isUsable()) {
        loopback_.reset();
        loopback_ = std::make_unique<LoopbackPort>(virtualCamera_);
        loopback_->send(placeholder_); // only then is it listed as a camera
    }
    if (!pipeWire_ || !pipeWire_->isUsable()) pipeWire_ = std::make_unique<PipeWirePort>(virtualCamera_);
}

void ManagedCameraDeviceSource::handleSinkBuffer(const PixelBuffer& picture) {
    if (streamingCounter_ == 0 || picture.size() != virtualCamera_.size()) return;
    std::lock_guard lock(mutex_);
    convertToYUYV(picture, converted_);
    send(converted_);
}

void ManagedCameraDeviceSource::send(const QByteArray& yuyv) {
    for (CameraPort* port : {loopback_.get(), pipeWire_.get()})
        if (port->hasReaders()) port->send(yuyv);
}

} // namespace vela
