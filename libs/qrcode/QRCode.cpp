#include "libs/qrcode/QRCode.h"

#include "platform/graphics/HardPixels.h"

#include <algorithm>
#include <memory>
#include <qrencode.h>

namespace vela {

PixelBufferRef qrCode(const QString& message, QRCorrection correction) {
    constexpr QRecLevel levels[] = {QR_ECLEVEL_L, QR_ECLEVEL_M, QR_ECLEVEL_Q, QR_ECLEVEL_H};
    const QRecLevel level = levels[int(correction)];
    constexpr int border = 4;
    const QByteArray bytes = message.toUtf8();
    const std::unique_ptr<QRcode, void (*)(QRcode*)> code(
        QRcode_encodeData(int(bytes.size()), reinterpret_cast<const unsigned char*>(bytes.constData()), 0, level),
        QRcode_free);
    if (!code) return nullptr;
    const int side = code->width + 2 * border;
    auto picture = PixelBuffer::create({side, side});
    for (int y = 0; y < side; ++y) {
        auto* row = reinterpret_cast<uint32_t*>(picture->row(y));
        std::fill_n(row, side, 0xffffffffu);
        if (y < border || y >= side - border) continue;
        for (int x = 0; x < code->width; ++x)
            if (code->data[(y - border) * code->width + x] & 1) row[x + border] = 0xff000000u;
    }
    picture->attachments.opaque = true;
    picture->attachments.others.insert(HardPixelsAttachment, true);
    return picture;
}

} // namespace vela
