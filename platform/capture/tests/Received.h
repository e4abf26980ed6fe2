#pragma once

#include "platform/capture/CaptureReceiver.h"
#include "platform/testing/Testing.h"

#include <QColor>
#include <QThread>

namespace vela::testing {

// Keeps what a stream sends, on the main thread. It must outlive the stream's token.
struct Received {
    CaptureReceiver receiver() {
        return {Queue::main(), [this](const SampleBufferRef& sample) { last = sample, ++count; },
                [this](const Error& error) { errors += error; }};
    }

    static bool await(const std::function<bool()>& condition, int milliseconds = 60000) {
        return spinUntil([&] { return condition() || (QThread::msleep(2), false); }, milliseconds);
    }
    // Until the last picture has that size, and nearly that colour in two opposite corners and the middle.
    bool awaitPicture(QSize size, const QColor& color) {
        return await([&] {
            return last && last->image->size() == size && shows({2, 2}, color) &&
                   shows({size.width() / 2, size.height() / 2}, color) &&
                   shows({size.width() - 3, size.height() - 3}, color);
        });
    }
    bool awaitMore(int pictures) {
        return await([&, goal = count + pictures] { return count >= goal; });
    }
    bool awaitFault(CaptureFault fault) {
        return await([&] { return !errors.isEmpty() && isFault(errors.last(), fault); });
    }

    QImage image() const { return last ? PixelBuffer::image(last->image) : QImage(); }
    bool shows(QPoint point, const QColor& color) const {
        const QImage picture = image();
        if (!picture.rect().contains(point)) return false;
        const QRgb found = picture.pixel(point);
        return qAlpha(found) == 255 && std::max({qAbs(qRed(found) - color.red()), qAbs(qGreen(found) - color.green()),
                                                 qAbs(qBlue(found) - color.blue())}) <= 8;
    }

    SampleBufferRef last;
    int count = 0;
    QList<Error> errors;
};

} // namespace vela::testing
