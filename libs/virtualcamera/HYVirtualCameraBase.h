#pragma once

#include <QJsonObject>
#include <QSize>
#include <optional>

namespace vela {

// One virtual camera, as it travels between the processes. Name, size and rate are fixed when it is made.
struct HYVirtualCameraBase {
    QString id; // a UUID in capitals, without braces
    QString displayName;
    int32_t pixelWidth = 0, pixelHeight = 0, frameRate = 0;

    QSize size() const { return {pixelWidth, pixelHeight}; }
    QJsonObject toJson() const;
    // None unless all five members are there and of their types.
    static std::optional<HYVirtualCameraBase> fromJson(const QJsonValue& value);
    bool operator==(const HYVirtualCameraBase&) const = default;
};

// The properties that the application writes. All but the last belong to the provider.
namespace CameraProperty {
inline const QString keep = QStringLiteral("4cc_keep_glob_0000");   // all records, once a second
inline const QString add = QStringLiteral("4cc_addc_glob_0000");    // a record
inline const QString remove = QStringLiteral("4cc_remc_glob_0000"); // an id
inline const QString crash = QStringLiteral("4cc_crsh_glob_0000");  // the word below ends the process
inline const QString crashWord = QStringLiteral("utxjrGlg");
inline const QString version = QStringLiteral("version");            // only read
inline const QString liveCam = QStringLiteral("4cc_lcam_glob_0000"); // reads back "sc=" and the number of readers
} // namespace CameraProperty

} // namespace vela
