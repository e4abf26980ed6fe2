#pragma once

#include "platform/net/HttpClient.h"
#include "platform/object/Object.h"

#include <optional>

namespace vela {

// A version that the maker offers.
struct SoftwareUpdate {
    QString version;  // as users know it, "6.2"
    QString revision; // decides whether it is newer
    QUrl page;        // where it is to be had
};

// Asks the maker's server now and then for a newer version and tells the user, who gets it from the web page. Nothing
// is installed by itself. Main thread.
class NMSoftwareUpdateController : public Object {
public:
    static NMSoftwareUpdateController& shared();

    // From now on once a day, unless the user has switched that off.
    void startSoftwareUpdater();
    // For the user: also tells that there is nothing new, or why that can't be said.
    void checkForUpdates();

    // Whether versions are offered that are not released yet.
    static bool showBetaBuilds();
    static void setShowBetaBuilds(bool show);

    // The address to ask, with what it is told about this installation.
    static QUrl feedAddress(const QUrl& feed, const QVariantList& parameters);
    // The newest of the feed's versions that is newer than that revision, if any:
    // {"versions": [{"version": "6.2", "revision": "12345", "url": "https://…"}]}
    static Result<std::optional<SoftwareUpdate>> updateIn(const HttpAnswer& answer, const QString& revision);

private:
    void check(bool isForUser);
    void tell(const Result<std::optional<SoftwareUpdate>>& update, bool isForUser);
    Timer timer_;
    bool isChecking_ = false, isForUser_ = false;
};

// The user's settings.
inline const QString SoftwareUpdateAutomaticChecks = QStringLiteral("SUEnableAutomaticChecks");
inline const QString SoftwareUpdateSendsProfile = QStringLiteral("SUSendProfileInfo");

} // namespace vela
