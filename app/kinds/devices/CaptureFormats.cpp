#include "app/kinds/devices/CaptureFormats.h"

#include "app/base/files/HYMovieUtilities.h"
#include "libs/foundation/Strings.h"
#include "platform/capture/CameraFormat.h"
#include "platform/data/Values.h"
#include "platform/object/Value.h"

namespace vela {

QString formatIdentifier(const FormatDescription& format, const std::optional<MediaTime>& frameRate) {
    if (format.mediaType == MediaType::Audio) {
        const AudioStreamDescription& sound = format.audio;
        return QStringLiteral("audio %1 %2:%3 %4:%5")
            .arg(QString::number(sound.sampleRate, 'f', 0), NM_stringWithFourCharCode(sound.formatId),
                 QString::number(sound.flags), QString::number(sound.bitsPerChannel),
                 QString::number(sound.channelsPerFrame));
    }
    if (format.mediaType != MediaType::Video) return format.extensions.value("FormatName").toString();
    QString text = QStringLiteral("video %1x%2").arg(format.dimensions.width()).arg(format.dimensions.height());
    if (format.extensions.value("FieldCount").toInt() >= 2) text += u'i';
    if (frameRate) text += QStringLiteral(" %1/%2").arg(frameRate->value).arg(frameRate->timescale);
    return text + u' ' + NM_stringWithFourCharCode(format.subtype);
}

QString formatIdentifier(const CameraFormat& format) {
    return formatIdentifier(formatDescription(format));
}

FormatDescription formatDescription(const CameraFormat& format) {
    FormatDescription description;
    description.subtype = format.subtype;
    description.dimensions = format.dimensions;
    description.extensions.insert("FieldCount", format.fieldCount);
    return description;
}

QSize wideSizeFor(QSize show) {
    return show.width() > show.height() ? show : QSize(show.width() * 16 / 9, show.width());
}

int bestFormatForShow(QSize show, const std::vector<FormatDescription>& formats) {
    const int match = HYMovieUtilities::bestVideoFormatMatchForVideoSize(show, formats);
    if (show.width() > show.height() || match < 0 || match >= int(formats.size())) return match;
    const QSize best = formats[match].dimensions;
    if (best.width() <= best.height()) return match;
    return HYMovieUtilities::bestVideoFormatMatchForVideoSize(wideSizeFor(show), formats);
}

std::optional<NMMPixelAspectRatio> NMMPixelAspectRatioFromDictionary(const QVariant& dictionary) {
    const QVariantMap map = dictionary.toMap();
    const auto horizontal = fromVariant<int>(map.value("horizontalSpacing"));
    const auto vertical = fromVariant<int>(map.value("verticalSpacing"));
    if (!horizontal || !vertical || *horizontal < 0 || *vertical < 0) return std::nullopt;
    return NMMPixelAspectRatio(*horizontal, *vertical);
}

QVariantMap NMMPixelAspectRatioToDictionary(const NMMPixelAspectRatio& ratio) {
    return {{"horizontalSpacing", ratio.width()}, {"verticalSpacing", ratio.height()}};
}

SampleBufferRef withPixelAspectRatio(const SampleBufferRef& picture, const NMMPixelAspectRatio& ratio) {
    const PixelBufferRef pixels = picture->image;
    if (ratio.isEmpty() || !pixels || pixels->attachments.pixelAspect == ratio) return picture;
    std::vector<PixelBuffer::Plane> planes;
    for (int index = 0; index < pixels->planeCount(); ++index) planes.push_back(pixels->plane(index));
    const auto view = PixelBuffer::wrap(pixels->size(), pixels->format(), std::move(planes), [pixels] {});
    if (!view) return picture;
    view->attachments = pixels->attachments;
    view->attachments.pixelAspect = ratio;
    return SampleBuffer::video(view, picture->timing, picture->attachments);
}

} // namespace vela
