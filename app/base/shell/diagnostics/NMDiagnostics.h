#pragma once

#include "platform/object/Object.h"
#include "platform/object/Result.h"

#include <functional>
#include <memory>

namespace vela {

// Keeps what happens during a run of the application, so that support can be told later: events, errors, what the user
// did, the configuration, and how a crash came about. All of it stays on this machine, and is kept only if the user
// agreed. Safe from any thread; nobody waits for the disk.
class NMDiagnostics {
public:
    static NMDiagnostics& shared();
    // Makes a folder for this run in `folder`, where the latest runs stay.
    explicit NMDiagnostics(const QString& folder);
    ~NMDiagnostics();
    NMDiagnostics(const NMDiagnostics&) = delete;

    // Names this run towards support, and its folder.
    QString runIdentifier() const;
    // Asks unless the user has answered before, and remembers the answer, if any. What came until then is kept if it is
    // yes. The first launch asks nothing, and keeps nothing: whoever has just installed this wants to see a picture.
    void configurePermission(const std::function<std::optional<bool>()>& ask);

    void reportEventWithName(const QString& name, const QVariantMap& properties = {}, int severity = 0);
    void log(const QString& message);
    void reportError(const std::optional<Error>& error, const QVariantMap& additionalUserInfo = {});
    void reportErrorWithMessage(const QString& message);
    void reportException(const Exception& exception);
    void recordBreadcrumb(const QString& text);
    // Part of the configuration. The latest text of each key counts.
    void setCustomMetadataWithString(const QString& text, const QString& key);
    // Sets any value that can be told as text, for the shared object. Other values change nothing.
    static void setCustomValue(const QVariant& value, const QString& key);

    // Waits until all is on disk.
    void flush();

private:
    void decide();
    void add(const char* kind, const QVariantMap& content);

    struct State;
    std::shared_ptr<State> state_;
    Token permissionToken_;
};

// The user default that holds the answer, which the user may change at any time. Nothing is kept from a refusal on.
inline const QString NMDiagnosticsPermission = QStringLiteral("NMDiagnosticsPermission");
// Stored by the first launch.
inline const QString NMDiagnosticsHasLaunched = QStringLiteral("NMDiagnosticsHasLaunched");

// Keys of the configuration.
inline const QString HYDiagnosticsKeyDevices = QStringLiteral("Devices");
inline const QString HYDiagnosticsKeyLayers = QStringLiteral("Layers");
inline const QString HYDiagnosticsKeyShowSettings = QStringLiteral("ShowSettings");
inline const QString HYDiagnosticsKeyRecordSettings = QStringLiteral("RecordSettings");
inline const QString HYDiagnosticsKeyPlayoutSettings = QStringLiteral("PlayoutSettings");
inline const QString HYDiagnosticsKeyFullscreenSettings = QStringLiteral("FullscreenSettings");
inline const QString HYDiagnosticsKeyAudioEngineInputSubgraphsRestart = QStringLiteral("LastInputSubgraphsRestart");
inline const QString HYDiagnosticsKeyAudioEngineRestart = QStringLiteral("LastAudioEngineRestart");
inline const QString HYDiagnosticsKeyDeckLinkDriverVersion = QStringLiteral("DeckLinkDriverVersion");

} // namespace vela
