#pragma once

#include "app/core/sources/HYSource.h"

namespace vela {

// What an input has when the user chose "None". One for all shows, in no repository; it never runs and has no frames.
class HYNoneVideoSource : public HYSource {
public:
    using HYSource::HYSource;
    static const Ref<HYNoneVideoSource>& sharedNoneSource();

    HYSourceCategory category() const override { return HYSourceCategory::Video; }
    HYVideoSourceType type() const override { return HYVideoSourceType::Still; }
    bool hasAudio() const override { return true; } // so that inputs for sound take it too
    QSize expectedVideoFrameSize() const override { return {0, 0}; }
    MediaTime expectedFrameRate() const override { return {1, 1}; }
    QVariantMap data() const override;
    bool isEquivalentToDictionaryRepresentation(const QVariantMap& dictionary) const override;

    void activateForRenderingTarget(HYRenderingTarget) override {}
    void deactivateForRenderingTarget(HYRenderingTarget) override {}
    void startRolling(double) override {}
    void stopRolling() override {}

protected:
    void setup() override;
};

inline const QString HYNoneSourceIdentifier = QStringLiteral("com.velacast.source.nonesource");

} // namespace vela
