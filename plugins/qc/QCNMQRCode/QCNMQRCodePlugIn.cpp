#include "composition/PlugIn.h"
#include "frames/PixelBuffer.h"
#include "graphics/HardPixels.h"

#include <algorithm>
#include <memory>
#include <qrencode.h>

namespace vela {

namespace {

// One pixel for each module, with the light border that readers need. Null for what can't be encoded.
PixelBufferRef qrCode(const QString& message, QRecLevel level) {
    constexpr int border = 4;
    if (std::any_of(message.begin(), message.end(), [](QChar c) { return c.unicode() > 127; })) return nullptr;
    const QByteArray bytes = message.toLatin1();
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

} // namespace

class QCNMQRCodePlugIn : public Patch {
    Input<QString> inputContent{this, "inputContent", "https://www.nemba.example", {.name = "Content"}};
    Input<int> inputCorrectionLevel{this,
                                    "inputCorrectionLevel",
                                    2,
                                    {.name = "Correction Level",
                                     .help = "How much of it may be covered",
                                     .maximum = 3,
                                     .menuItems = {"Low", "Medium", "Standard", "High Quality"}}};
    Output<Image> outputImage{this, "outputImage", {.name = "Image"}};

    bool execute(const Execution& frame) override {
        static constexpr QRecLevel levels[] = {QR_ECLEVEL_L, QR_ECLEVEL_M, QR_ECLEVEL_Q, QR_ECLEVEL_H};
        const auto code = qrCode(inputContent, levels[std::clamp(inputCorrectionLevel(), 0, 3)]);
        if (!code) frame.logMessage(QStringLiteral("Failed to generate QR code."));
        outputImage = code ? Image(code) : Image();
        return true;
    }
};

VELA_PLUGIN(QCNMQRCodePlugIn, {"NM QR Code Image", "Generates a QR Code image."})

} // namespace vela
