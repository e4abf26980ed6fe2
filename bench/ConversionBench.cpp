// What it costs to bring a full HD picture from a camera's format to the one of all drawing, and on to an encoder's:
// against copying the drawn picture.
#include "Ratios.h"
#include "platform/frames/PixelConversion.h"
#include "platform/threads/ParallelFor.h"

#include <cstring>

using namespace vela;

int main() {
    constexpr QSize size(1920, 1080);
    auto camera = PixelBuffer::create(size, PixelFormat::NV12), capture = PixelBuffer::create(size, PixelFormat::UYVY);
    auto picture = PixelBuffer::create(size), copy = PixelBuffer::create(size);
    for (auto& buffer : {camera, capture, picture}) {
        for (int i = 0; i < buffer->planeCount(); ++i) {
            auto& plane = buffer->plane(i);
            for (int k = 0; k < plane.bytesPerRow * plane.height; ++k) plane.data[k] = uint8_t(k * 7);
        }
    }
    Ratios ratios;
    int copying = ratios.add("copy", [&] {
        constexpr int rows = 30;
        parallelFor(size.height() / rows, [&](int band) {
            std::memcpy(copy->row(band * rows), picture->row(band * rows), size_t(picture->bytesPerRow()) * rows);
        });
    });
    int fromCamera = ratios.add("NV12 to BGRA", [&] { convertPixels(*camera, *copy); });
    int fromCapture = ratios.add("UYVY to BGRA", [&] { convertPixels(*capture, *copy); });
    int toEncoder = ratios.add("BGRA to NV12", [&] { convertPixels(*picture, *camera); });
    ratios.run(300);
    bool holds = true;
    for (int conversion : {fromCamera, fromCapture, toEncoder}) holds &= ratios.atMost(conversion, copying, 5);
    return holds ? 0 : 1;
}
