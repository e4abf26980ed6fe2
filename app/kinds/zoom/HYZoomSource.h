#pragma once

#include "app/core/sources/AudibleSource.h"

namespace vela {

// One participant of a meeting. No meeting can be joined here, so it shows a placeholder and is silent; what a show has
// stored for it is written back as it was.
class HYZoomSource : public AudibleSource {
public:
    using AudibleSource::AudibleSource;
    static inline const QString unavailableText = QStringLiteral("Zoom meetings are not available on this computer.");

    HYSourceCategory category() const override { return HYSourceCategory::Video; }
    HYVideoSourceType type() const override { return HYVideoSourceType::Live; }
    bool isMeetingParticipant() const override { return true; }
    bool shouldUseFrameScheduler() const override { return false; }
    MediaTime expectedFrameRate() const override { return {1, 30}; }
    QString summaryLine() const override { return QStringLiteral("Not in a meeting"); }

    Result<void> setupWithProperties(const QVariantMap& properties) override;
    QVariantMap dictionaryRepresentation() const override;

protected:
    void setup() override;
    void didActivate() override;

private:
    QVariantMap stored_, asRestored_; // as it was read, and as we would have written it then
};

} // namespace vela
