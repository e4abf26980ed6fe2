#include "libs/networking/WebAddresses.h"

#include "platform/data/Bundle.h"
#include "platform/data/ChildProcess.h"
#include "platform/net/NetworkStatus.h"

namespace vela {

static std::optional<bool> areServersThere;

bool hasMakersServers() {
    return areServersThere.value_or(
        !Bundle::main().information(NMOnlineDefaultsHostKey).toString().endsWith(u".example"));
}

void setHasMakersServers(bool has) {
    areServersThere = has;
}

QUrl makersURL(const QString& hostKey, const QString& path) {
    const QString host = Bundle::main().information(hostKey).toString();
    return host.isEmpty() ? QUrl() : QUrl(QStringLiteral("https://%1%2").arg(host, path));
}

bool isHostReachable(const QUrl& url) {
    if (url.host().isEmpty()) return url.isLocalFile();
    constexpr unsigned obstacles =
        ReachabilityConnectionRequired | ReachabilityConnectionOnTraffic | ReachabilityInterventionRequired;
    const unsigned flags = reachabilityFlags(url.host());
    return (flags & ReachabilityReachable) && !(flags & obstacles);
}

bool isNetworkConnectionUp(const QUrl& url) {
    if (url.isEmpty()) return false;
    return reachabilityFlags() || reachabilityFlags(url.host()); // a host nearby needs no way out
}

bool showNetworkDiagnostics() {
    const QPair<QString, QStringList> programs[] = {
        {QStringLiteral("gnome-control-center"), {QStringLiteral("network")}},
        {QStringLiteral("systemsettings"), {QStringLiteral("kcm_networkmanagement")}},
        {QStringLiteral("nm-connection-editor"), {}}};
    for (auto& [name, arguments] : programs)
        if (startDetached(name, arguments)) return true;
    return true;
}

} // namespace vela
