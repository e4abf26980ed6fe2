#pragma once

#include "platform/frames/SampleBuffer.h"

namespace vela {

struct CameraFormat;

// The text under which a format is stored: "video 1920x1080i 2vuy", "audio 48000 lpcm:12 16:2". Cards give the duration
// of a frame too, which then stands before the pixel format: "video 1920x1080 1001/30000 2vuy".
QString formatIdentifier(const FormatDescription& format, const std::optional<MediaTime>& frameRate = std::nullopt);
QString formatIdentifier(const CameraFormat& format);
FormatDescription formatDescription(const CameraFormat& format);

// Of the picture that a show needs from a camera. Those lie on their side: for an upright or square show they need not
// be of its shape, but large enough for its narrow side.
QSize wideSizeFor(QSize show);
// The index of the format in which a device suits a show best, -1 without a size.
int bestFormatForShow(QSize show, const std::vector<FormatDescription>& formats);

// Among stored settings: the format was not chosen, but suited the size of the show.
inline const QString formatFollowsShowKey = QStringLiteral("formatFollowsShow");

// Horizontal to vertical spacing. With a 0 in it, pictures keep their own.
using NMMPixelAspectRatio = QSize;
std::optional<NMMPixelAspectRatio> NMMPixelAspectRatioFromDictionary(const QVariant& dictionary);
QVariantMap NMMPixelAspectRatioToDictionary(const NMMPixelAspectRatio& ratio);
// Gives the picture that ratio, without copying its pixels.
SampleBufferRef withPixelAspectRatio(const SampleBufferRef& picture, const NMMPixelAspectRatio& ratio);

} // namespace vela
