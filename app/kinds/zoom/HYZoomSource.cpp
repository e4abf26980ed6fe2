#include "app/kinds/zoom/HYZoomSource.h"

#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/base/PersonPlaceholder.h"
#include "app/core/sources/templates/UnavailableTemplates.h"

namespace vela {

namespace {

const bool added = addSourceKind<HYZoomSource>(
    "HYZoomSource", "com.nemba.velaCast.sources.zoomparticipant",
    SourceTemplateRecord{.className = "HYZoomSourceTemplate",
                         .name = "Zoom Meeting",
                         .categoryKey = "Remote Source",
                         .order = 10,
                         .iconType = "HYImageZoomType",
                         .helpText = "A participant of a meeting. Zoom meetings are not available on this computer.",
                         .isEnabled = [] { return false; }});

const bool explained =
    addUnavailableReason("HYZoomSourceTemplate", [] { return "Capture the window of Zoom instead"; });

} // namespace

void HYZoomSource::setup() {
    AudibleSource::setup();
    nameFallback = QStringLiteral("Zoom Meeting");
    setNumberedIcons(HYImageZoomType);
}

void HYZoomSource::didActivate() {
    AudibleSource::didActivate();
    setVideoFrameAndApplyFilter(personPlaceholder());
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
