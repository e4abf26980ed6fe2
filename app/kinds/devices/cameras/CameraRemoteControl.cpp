#include "app/kinds/devices/cameras/CameraRemoteControl.h"

#include "app/kinds/devices/HYDevice.h"
#include "app/kinds/devices/cameras/NMMAVCaptureDevice.h"
#include "platform/data/Values.h"

namespace vela {

// By their numbers.
static QStringList modeNames(CameraControl control) {
    if (control == CameraControl::Torch) return {"off", "on", "auto"};
    return {"locked", "auto", "continuous-auto"};
}

void addCameraParameterDescriptions(QVariantList& descriptions) {
    const QString automatic =
        QStringLiteral("%1 mode of the capture device. Only available for devices with %2 modes.");
    const std::pair<QString, QString> texts[] = {
        {"Exposure Mode", automatic.arg("Exposure", "exposure")},
        {"Focus Mode", automatic.arg("Focus", "focus")},
        {"White Balance Mode", automatic.arg("White balance", "white balance")},
        {"Torch Mode", "Torch (LED light) mode of the capture device. Only available for devices that have a torch."}};
    for (const auto& each : NMMAVCaptureDevice::controls) {
        const auto& [name, description] = texts[int(each.control)];
        descriptions.append(
            QVariantMap{{"key", each.apiKey},
                        {"name", name},
                        {"description", description},
                        {"type", "enum"},
                        {"value-list", QVariant(modeNames(each.control)).toList()},
                        {"default-value", each.control == CameraControl::Torch ? "off" : "continuous-auto"}});
    }
    // No format here has it, but clients know the catalogue.
    descriptions.append(QVariantMap{{"key", "center-stage-enabled"},
                                    {"name", "Center Stage Enabled"},
                                    {"description", "Whether the camera follows people by itself. Always off."},
                                    {"type", "boolean"},
                                    {"default-value", false}});
}

void addCameraAPIData(const NMMCaptureDevice& device, QVariantMap& attributes) {
    const auto* camera = dynamic_cast<const NMMAVCaptureDevice*>(&device);
    if (!camera) return;
    for (const auto& each : NMMAVCaptureDevice::controls)
        if (camera->hasControl(each.control))
            attributes.insert(each.apiKey,
                              modeNames(each.control).value(camera->captureDevice->mode(each.control), "unknown"));
}

void updateCameraWithAPIData(HYDevice& device, const Ref<Show>& show, const QVariantMap& attributes) {
    const auto camera = std::dynamic_pointer_cast<NMMAVCaptureDevice>(device.captureDevice());
    const auto isNamed = [&](const auto& each) { return attributes.contains(each.apiKey); };
    if (!camera || std::ranges::none_of(NMMAVCaptureDevice::controls, isNamed)) return;
    if (show && device.showOnAirOutside(*show)) return;
    device.prepareFor(show);
    for (const auto& each : NMMAVCaptureDevice::controls)
        if (const auto name = stringValue(attributes.value(each.apiKey)))
            camera->changeMode(each, int(modeNames(each.control).indexOf(*name)));
}

} // namespace vela
