// The formats and inputs of a camera, as its driver lists them.
#pragma once

#include "platform/capture/CameraFormat.h"
#include "platform/capture/v4l2/V4L2Node.h"

#include <QImage>

namespace vela {

// Each 0 for what we can't read.
uint32_t subtypeOfDriverFormat(uint32_t pixelFormat);
uint32_t driverFormatOfSubtype(const DriverCall& driver, uint32_t subtype);

// How the toolkit calls what few cameras send, such as some grabbers; Format_Invalid for all else. Its subtype is the
// driver's own number.
QImage::Format imageFormatOfDriverFormat(uint32_t pixelFormat);

// The formats that we can read, in the driver's order; the rare ones only of a camera that has no other. Of a range of
// sizes the usual ones are listed.
QList<CameraFormat> readFormats(const DriverCall& driver);
// The one of them that is set, else the first.
CameraFormat readActiveFormat(const DriverCall& driver, const QList<CameraFormat>& formats);
// The input sources, whose identifiers are their numbers.
QList<CameraInputSource> readInputSources(const DriverCall& driver);

} // namespace vela
