#include "libs/qrcode/QRCode.h"
#include "platform/composition/PlugIn.h"

#include <algorithm>

namespace vela {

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
        const auto code = qrCode(inputContent, QRCorrection(std::clamp(inputCorrectionLevel(), 0, 3)));
        if (!code) frame.logMessage(QStringLiteral("Failed to generate QR code."));
        outputImage = code ? Image(code) : Image();
        return true;
    }
};

VELA_PLUGIN(QCNMQRCodePlugIn, {"NM QR Code Image", "Generates a QR Code image."})

} // namespace vela
