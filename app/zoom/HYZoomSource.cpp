#include "zoom/HYZoomSource.h"

#include "controls/images/NumberedImages.h"
#include "rendering/NMVideoFrame.h"
#include "sources/SourceKind.h"

#include <QPainter>

namespace vela {

namespace {

const bool added = addSourceKind<HYZoomSource>(
    "HYZoomSource", "com.nemba.velaCast.sources.zoomparticipant",
    SourceTemplateRecord{.className = "HYZoomSourceTemplate",
                         .name = "Zoom Meeting",
                         .categoryKey = "Remote Source",
                         .order = 10,
                         .iconType = "HYImageZoomType",
                         .helpText = "A participant of a meeting. Zoom meetings are not available on this computer."});

// Head and shoulders.
QImage placeholder() {
    QImage picture(1280, 720, QImage::Format_RGB32);
    picture.fill(QColor(31, 36, 48));
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor(74, 84, 104));
    painter.drawEllipse(QPointF(640, 300), 110, 120);
    painter.drawEllipse(QPointF(640, 720), 260, 270);
    return picture;
}

} // namespace

void HYZoomSource::setup() {
    AudibleSource::setup();
    nameFallback = QStringLiteral("Zoom Meeting");
    setNumberedIcons(HYImageZoomType);
}

void HYZoomSource::didActivate() {
    AudibleSource::didActivate();
    setVideoFrameAndApplyFilter(std::make_shared<NMNSImageFrame>(placeholder()));
}

Result<void> HYZoomSource::setupWithProperties(const QVariantMap& properties) {
    const Result<void> result = AudibleSource::setupWithProperties(properties);
    stored_ = properties;
    asRestored_ = AudibleSource::dictionaryRepresentation();
    return result;
}

// Only what the user has changed since differs from what was read.
QVariantMap HYZoomSource::dictionaryRepresentation() const {
    const QVariantMap now = AudibleSource::dictionaryRepresentation();
    QVariantMap result = stored_;
    for (const QString& key : asRestored_.keys() + now.keys()) {
        if (!now.contains(key))
            result.remove(key);
        else if (now[key] != asRestored_[key])
            result[key] = now[key];
    }
    return result;
}

} // namespace vela
