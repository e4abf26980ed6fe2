#pragma once

#include "app/kinds/streaming/services/HYStreamingService.h"

namespace vela {

// Any RTMP or RTMPS server that the user names.
class HYCustomStreamingService : public HYStreamingService {
public:
    QString name() const override { return QStringLiteral("Custom RTMP Server"); }
    QString identifier() const override { return QStringLiteral("com.nemba.velaCast.streaming.rtmp"); }
    QString sortKey() const override { return QStringLiteral("A"); }
    bool enabled() const override { return true; }

    bool readyForStreaming() const override;
    QStringList keyPathsAffecting(const QString& key) const override;
    Trouble missing() const override;
    QList<Reach> reaches() const override;
    void prepareForStreamingAutomaticReconnect(bool, std::function<void(const Error&)> done) override { done({}); }
    void endStreamWithPendingReconnect(bool, std::function<void(const Error&)> done) override { done({}); }

private:
    bool lacksStoredKey() const, lacksStoredPassword() const, namesStream() const;
};

} // namespace vela
