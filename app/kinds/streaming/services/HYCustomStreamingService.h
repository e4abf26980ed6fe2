#pragma once

#include "app/kinds/streaming/services/HYStreamingService.h"

namespace vela {

// Any RTMP or RTMPS server that the user names. Its password is kept only while it is the selected service.
class HYCustomStreamingService : public HYStreamingService {
public:
    QString name() const override { return QStringLiteral("Custom RTMP Server"); }
    QString identifier() const override { return QStringLiteral("com.nemba.velaCast.streaming.rtmp"); }
    QString sortKey() const override { return QStringLiteral("A"); }
    bool enabled() const override { return true; }

    void hasBeenSelected() override;
    void hasBeenDeselected() override;
    bool readyForStreaming() const override { return !streamRTMPSettings->ingestServerUrlString().isEmpty(); }
    QStringList keyPathsAffecting(const QString& key) const override;
    void prepareForStreamingAutomaticReconnect(bool, std::function<void(bool)> done) override { done(true); }
    void endStreamWithPendingReconnect(bool, std::function<void(const Error&)> done) override { done({}); }

protected:
    void readSecrets() override;
    void keepSecrets() override;

private:
    void savePasswordToKeychain() { secrets_.keep(StreamSecrets::password, uuidString, streamRTMPSettings->password); }
    void deletePasswordFromKeychain() { secrets_.keep(StreamSecrets::password, uuidString, {}); }

    bool isSelected_ = false;
};

} // namespace vela
