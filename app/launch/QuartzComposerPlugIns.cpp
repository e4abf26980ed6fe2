#include "app/launch/QuartzComposerPlugIns.h"

#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "libs/foundation/Versions.h"
#include "platform/composition/PlugInHost.h"
#include "platform/threads/Log.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Desktop.h"

#include <QDir>
#include <algorithm>

namespace vela {

bool loadQCPlugInsFromBundle(const Bundle& application) {
    const QDir folder(application.plugInsPath());
    const QStringList names = folder.entryList({QStringLiteral("*.plugin")}, QDir::Dirs, QDir::Name);
    if (names.isEmpty()) {
        HYDiagnostics::shared().log(QStringLiteral("No QuartzComposer plug-ins in PlugIns folder."));
        return false;
    }
    bool haveAllLoaded = true;
    for (const QString& name : names) {
        const QString path = folder.filePath(name);
        const auto loaded = PlugInHost::shared().load(path);
        if (loaded) continue;
        haveAllLoaded = false;
        velaLog(LogMiscellaneous, 3, QStringLiteral("Could not load QC plugin %1.").arg(path));
        velaLog(LogCompositions, 1, loaded.error().localizedDescription());
    }
    return haveAllLoaded;
}

static QString version(const Bundle& bundle) {
    return bundle.informationDictionary().value(QStringLiteral("CFBundleVersion")).toString();
}

std::vector<Bundle> outdatedQCPlugIns(const std::vector<Bundle>& loaded, const QString& applicationPath) {
    const auto isOwn = [&](const Bundle& bundle) { return bundle.path().startsWith(applicationPath + '/'); };
    std::vector<Bundle> outdated;
    for (const Bundle& other : loaded) {
        if (isOwn(other)) continue;
        const QStringList classes = QCPlugInClassNames(other).value_or(QStringList());
        const bool isOutdated = std::any_of(loaded.begin(), loaded.end(), [&](const Bundle& own) {
            const QStringList names = QCPlugInClassNames(own).value_or(QStringList());
            const bool share =
                std::any_of(names.begin(), names.end(), [&](const QString& n) { return classes.contains(n); });
            return isOwn(own) && share && compareVersion(version(own), version(other)) == 1;
        });
        if (isOutdated) outdated.push_back(other);
    }
    return outdated;
}

void checkQuartzComposerBundles() {
    const std::vector<Bundle> outdated = outdatedQCPlugIns(PlugInHost::shared().bundles(), Bundle::main().path());
    if (outdated.empty()) return;
    QStringList paths;
    QString text =
        QStringLiteral("Some of the installed Quartz Composer Plug-Ins are outdated and may cause stability issues "
                       "in velaCast.\n\nPlease update or uninstall the following Plug-Ins to ensure that "
                       "velaCast runs properly.\n\n");
    for (const Bundle& bundle : outdated) {
        paths.append(bundle.path());
        text += QStringLiteral("• %1\n").arg(QDir(bundle.path()).dirName());
    }
    velaLog(LogRendering, 2, QStringLiteral("Outdated QC Plug-In bundles: %1").arg(paths.join(QStringLiteral(", "))));
    Alert alert(QStringLiteral("Incompatible Quartz Composer Plug-Ins found."), text, {"OK", "Show in Files"});
    alert.beginSheet(nullptr, [paths](int response, bool) {
        if (response == Alert::SecondButton) revealFiles(paths);
    });
}

} // namespace vela
