#include "app/base/uikit/controls/images/NumberedImages.h"

#include "platform/ui/Images.h"

#include <QCache>
#include <QGuiApplication>
#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <mutex>

namespace vela {

namespace {

constexpr double menuItemSide = menuItemSize.width(), repositoryItemSide = 41, repositoryBorder = 5,
                 usualLetterSize = 13;

struct Place {
    double x, y, size;
    bool isGrey; // on a filled shape; else in the colour of the icon
};
struct Row {
    const QString& type;
    const char* image;
    Place menu, repository;
    const char* templateImage = nullptr;
};

const Row rows[] = {
    {HYImageCameraType, "CameraSourceIcon", {6.5, 2.5, 9.25, true}, {16.5, 11, 14.5, true}, "CameraSourceTemplateIcon"},
    {HYImageIOSType, "IOSSourceIcon", {11, 3, 9.25, false}, {26, 12, 14.5, false}},
    {HYImageBMDType, "BMDSourceIcon", {8.5, 3.5, 6.25, false}, {21, 14, 10, false}},
    {HYImageNDIType, "NDISourceIcon", {8.5, 3.5, 0, false}, {21, 14, 0, false}},
    {HYImageMicType, "MicSourceIcon", {8, 6, 6.5, true}, {20.8, 18, 10.5, true}},
    {HYImageScreenType, "ScreenSourceIcon", {4, 5, 6.5, false}, {11.5, 17, 11, false}},
    {HYImageLastRecordingType, "LastRecordingSourceIcon", {4, 5, 6.5, false}, {11.5, 17, 11, false}},
    {HYImageWindowType, "WindowCaptureSourceIcon", {8.25, 0.5, 9.25, false}, {20, 6.5, 14.5, false}},
    {HYImageWebsiteType, "WebisteSourceIcon", {11, 0.5, 9.25, false}, {27, 7, 14.5, false}},
    {HYAddMediaType, "ImageSourceIcon", {8.25, 0.5, 0, true}, {20, 6.5, 0, false}},
    {HYAddVideoType, "MovieSourceIcon", {8.25, 0.5, 0, true}, {20, 6.5, 0, false}},
    {HYImagePlaylistType, "PlaylistSourceIcon", {8.25, 0.5, 0, true}, {20, 6.5, 0, false}},
    {HYImageWebRTCType, "WebRTCSourceIcon", {8.25, 0.5, 0, true}, {20, 6.5, 0, false}},
    // A number left of the picture is not seen.
    {HYImageFFmpegType, "FFmpegSourceIcon", {-8.25, 0.5, 0, true}, {20, 6.5, 0, false}},
    {HYImageSRTType, "SRTSourceIcon", {-8.25, 0.5, 0, true}, {-20, 6.5, 0, false}},
    {HYImageTestVideoAudioType, "TestVideoAudioSourceIcon", {8.25, 0.5, 0, true}, {20, 6.5, 0, false}},
    {HYImageZoomType, "ZoomSourceIcon", {-8.25, 0.5, 0, true}, {-20, 6.5, 0, false}},
    {HYImageSourceGroupType, "SourceGroupTemplateIcon", {0, 0, 0, true}, {20, 6.5, 0, false}},
    {HYSocialSourceType, "SocialMediaSourceIcon", {0, 0, 0, true}, {0, 0, 0, false}},
    {HYSocialSourceFacebookType, "SocialSourceServiceIconFacebook", {0, 0, 0, true}, {0, 0, 0, false}},
    {HYSocialSourceTwitterType, "SocialSourceServiceIconTwitter", {0, 0, 0, true}, {0, 0, 0, false}},
    {HYSocialSourceYoutubeType, "SocialSourceServiceIconYoutube", {0, 0, 0, true}, {0, 0, 0, false}},
    {HYSocialSourceTwitchType, "SocialSourceServiceIconTwitch", {0, 0, 0, true}, {0, 0, 0, false}},
    {HYImageFullscreenOutputType, "FullscreenIcon", {8.25, 0.5, 0, true}, {20, 6.5, 0, false}},
    {HYImageAudioAuxOutputType, "SpeakerActive", {8.25, 0.5, 0, true}, {20, 6.5, 0, false}},
    {HYImageRecordingOutputType, "RecordIcon", {8.25, 0.5, 0, true}, {20, 6.5, 0, false}},
    {HYImageImageWriterOutputType, "RecordIcon", {8.25, 0.5, 0, true}, {20, 6.5, 0, false}},
    {HYImageFileUploaderOutputType, "FileUploader", {8.25, 0.5, 0, true}, {20, 6.5, 0, false}},
    {HYImageStreamOutputType, "StreamIcon", {8.25, 0.5, 0, true}, {20, 6.5, 0, false}},
    {HYImageBMDOutputType, "PlayoutIcon", {8.25, 0.5, 0, true}, {20, 6.5, 0, false}},
    {HYImageNDIOutputType, "NDISenderIcon", {8.25, 0.5, 0, true}, {20, 6.5, 0, false}},
    {HYImageVirtualCameraOutputType, "VirtualCameraPlayoutIcon", {8.25, 0.5, 0, true}, {20, 6.5, 0, false}},
};

// The picture in the middle of a larger one.
QIcon withBorder(const QIcon& image, double side, double border) {
    if (image.isNull()) return {};
    return highResolutionImage({side, side}, [=](QPainter& painter) {
        drawImage(painter, QRectF(border, border, side - 2 * border, side - 2 * border), image);
    });
}

// Null for a type that is the name of a drawing, which has no place for a number.
const Row* rowOf(const QString& type) {
    const auto* row = std::ranges::find_if(rows, [&](const Row& each) { return each.type == type; });
    return row == std::end(rows) ? nullptr : row;
}

QIcon makeNumberedImage(std::optional<int> number, const QString& type, const QString& purpose) {
    const bool isMenu = purpose == HYImageLayerSettingPurpose, isTemplate = purpose == HYImageTemplatePurpose;
    if (!isMenu && !isTemplate && purpose != HYImageRepositoryPurpose) return {};
    const Row* row = rowOf(type);
    const QString name = isTemplate && row && row->templateImage ? row->templateImage : drawingOf(type);
    const QIcon image = imageNamed(name, {}, iconColor());
    if (image.isNull()) return {};
    const QIcon prototype = isMenu ? imageByResizingToSize(image, {menuItemSide, menuItemSide})
                                   : withBorder(image, repositoryItemSide, repositoryBorder);
    if (!row || !number || isTemplate) return prototype;
    const Place& place = isMenu ? row->menu : row->repository;
    const QColor color = place.isGrey ? QColor::fromRgbF(0.4f, 0.4f, 0.4f) : iconColor();
    return imageByAddingNumber(prototype, *number, {{place.x, place.y}, place.size, color, !isMenu});
}

} // namespace

QColor iconColor() {
    return QColor::fromRgbF(0.9f, 0.9f, 0.9f);
}

QString drawingOf(const QString& type) {
    const Row* row = rowOf(type);
    return row ? QString(row->image) : type;
}

QIcon numberedImage(std::optional<int> number, const QString& type, const QString& purpose) {
    static std::mutex mutex;
    static QCache<QString, QIcon> icons(500); // menus and lists ask for them again and again
    const QString key = type + purpose + (number ? QString::number(*number) : QString());
    {
        std::lock_guard lock(mutex);
        if (const QIcon* found = icons.object(key)) return *found;
    }
    const QIcon icon = makeNumberedImage(number, type, purpose);
    std::lock_guard lock(mutex);
    icons.insert(key, new QIcon(icon));
    return icon;
}

QIcon imageByAddingNumber(const QIcon& image, int number, const NumberStyle& style) {
    const QSizeF size = imageSize(image);
    if (size.isEmpty()) return {};
    // As an outline, so that it keeps its place and weight in every resolution.
    QFont font = QGuiApplication::font();
    font.setPixelSize(100);
    font.setWeight(style.isBold ? QFont::Bold : QFont::DemiBold);
    const QString text = QString::number(number);
    const double scale = (style.size ? style.size : usualLetterSize) / 100;
    const double width = QFontMetricsF(font).horizontalAdvance(text) * scale;
    constexpr double belowLine = 24; // the part of a line that lies below its letters, of 100
    QPainterPath digits;
    digits.addText(0, 0, font, text);
    const QTransform place(scale, 0, 0, scale, style.position.x() - width / 2,
                           size.height() - style.position.y() - belowLine * scale);
    return highResolutionImage(size, [image, size, shape = place.map(digits), color = style.color](QPainter& painter) {
        drawImage(painter, QRectF(QPointF(), size), image);
        painter.fillPath(shape, color);
    });
}

} // namespace vela
