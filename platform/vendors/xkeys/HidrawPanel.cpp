#include "platform/vendors/xkeys/HidrawPanel.h"

#include "platform/vendors/xkeys/XkeysDevice.h"

#include <QFile>
#include <fcntl.h>
#include <unistd.h>

namespace vela {

HidrawPanel::HidrawPanel(const QString& path) {
    const QByteArray name = QFile::encodeName(path);
    const int number = ::open(name.constData(), O_RDWR | O_CLOEXEC | O_NONBLOCK);
    if (number < 0) openingError_ = errno;
    file_ = std::make_shared<FileDescriptor>(number);
}

HidrawPanel::~HidrawPanel() {
    end_.ring();
    reading_.join();
}

void HidrawPanel::start(std::function<void(const QByteArray&)> received, Block lost) {
    const auto body = [this, received, lost] {
        if (!read(received)) lost();
    };
    if (!reading_.start(QStringLiteral("X-keys"), body)) lost();
}

bool HidrawPanel::read(const std::function<void(const QByteArray&)>& received) {
    const QByteArray askForKeys = QByteArray(1, char(177)).leftJustified(XkeysDevice::writeLength, 0);
    for (bool hasAnswered = false;;) {
        if (!hasAnswered) write(askForKeys);
        const Alarm::Woken woken = end_.wait(*file_, Seconds(hasAnswered ? 60 : 2));
        if (woken == Alarm::Rung) return true;
        if (woken == Alarm::TimedOut) continue;
        char report[64];
        const ssize_t size = ::read(*file_, report, sizeof report);
        if (size < 0 && (errno == EAGAIN || errno == EINTR)) continue;
        if (size <= 0) return false;
        hasAnswered = true;
        received(QByteArray(report, size));
    }
}

void HidrawPanel::write(const QByteArray& report) {
    // The kernel wants the report's number first. That the panel is gone is for the reader to find.
    writing_.async([file = file_, bytes = '\0' + report] { file->write(bytes.constData(), bytes.size()); });
}

} // namespace vela
