#pragma once

#include <QColor>
#include <QIcon>
#include <optional>

namespace vela {

// The icons of sources, templates and outputs, with the source's number drawn where the artwork leaves room for it.

inline const QString HYImageLayerSettingPurpose = QStringLiteral("HYImageLayerSettingPurpose"); // menus, 16 points
inline const QString HYImageRepositoryPurpose = QStringLiteral("HYImageRepositoryPurpose");     // lists, 41 points
inline const QString HYImageTemplatePurpose = QStringLiteral("HYImageTemplatePurpose");         // pickers, 41 points

inline const QString HYAddMediaType = QStringLiteral("HYAddMediaType");
inline const QString HYAddVideoType = QStringLiteral("HYAddVideoType");
inline const QString HYImageCameraType = QStringLiteral("HYImageCameraType");
inline const QString HYImageIOSType = QStringLiteral("HYImageIOSType");
inline const QString HYImageBMDType = QStringLiteral("HYImageBMDType");
inline const QString HYImageNDIType = QStringLiteral("HYImageNDIType");
inline const QString HYImageAJAType = QStringLiteral("HYImageAJAType"); // has no icons
inline const QString HYImageMicType = QStringLiteral("HYImageMicType");
inline const QString HYImageScreenType = QStringLiteral("HYImageScreenType");
inline const QString HYImageLastRecordingType = QStringLiteral("HYImageLastRecordingType");
inline const QString HYImageWindowType = QStringLiteral("HYImageWindowType");
inline const QString HYImagePlaylistType = QStringLiteral("HYImagePlaylistType");
inline const QString HYImageWebRTCType = QStringLiteral("HYImageWebRTCType");
inline const QString HYImageFFmpegType = QStringLiteral("HYImageFFmpegType");
inline const QString HYImageSRTType = QStringLiteral("HYImageSRTType");
inline const QString HYImageTestVideoAudioType = QStringLiteral("HYImageTestVideoAudioType");
inline const QString HYImageZoomType = QStringLiteral("HYImageZoomType");
inline const QString HYImageWebsiteType = QStringLiteral("HYImageWebsiteType");
inline const QString HYImageSourceGroupType = QStringLiteral("HYImageSourceGroupType");
inline const QString HYSocialSourceType = QStringLiteral("HYSocialSourceType");
inline const QString HYSocialSourceFacebookType = QStringLiteral("HYSocialSourceFacebookType");
inline const QString HYSocialSourceTwitterType = QStringLiteral("HYSocialSourceTwitterType");
inline const QString HYSocialSourceYoutubeType = QStringLiteral("HYSocialSourceYoutubeType");
inline const QString HYSocialSourceTwitchType = QStringLiteral("HYSocialSourceTwitchType");
inline const QString HYImageFullscreenOutputType = QStringLiteral("HYImageFullscreenOutputType");
inline const QString HYImageAudioAuxOutputType = QStringLiteral("HYImageAudioAuxOutputType");
inline const QString HYImageRecordingOutputType = QStringLiteral("HYImageRecordingOutputType");
inline const QString HYImageImageWriterOutputType = QStringLiteral("HYImageImageWriterOutputType");
inline const QString HYImageFileUploaderOutputType = QStringLiteral("HYImageFileUploaderOutputType");
inline const QString HYImageStreamOutputType = QStringLiteral("HYImageStreamOutputType");
inline const QString HYImageBMDOutputType = QStringLiteral("HYImageBMDOutputType");
inline const QString HYImageNDIOutputType = QStringLiteral("HYImageNDIOutputType");
inline const QString HYImageVirtualCameraOutputType = QStringLiteral("HYImageVirtualCameraOutputType");

// The type is one of those above, or the name of a drawing in `resources/images`. Null for a type or purpose without an
// icon. Sources without a number give none. Safe from any thread.
QIcon numberedImage(std::optional<int> number, const QString& type, const QString& purpose);
// The name of its drawing in lists, for who draws it elsewhere, such as phones.
QString drawingOf(const QString& type);

// Of the images of menu items, in points.
inline constexpr QSizeF menuItemSize{16, 16};

// Of all icons in windows.
QColor iconColor();

struct NumberStyle {
    QPointF position; // the middle of the number, and the lower edge of its line; y points up
    double size = 0;  // of the letters; 0 is the usual one
    QColor color;
    bool isBold = false;
};
QIcon imageByAddingNumber(const QIcon& image, int number, const NumberStyle& style);

} // namespace vela
