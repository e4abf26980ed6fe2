#include "app/launch/preferences/HYPrefsDebug.h"

#include "app/base/shell/packages/NMRemoteResourcesController.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/launch/LogSetup.h"
#include "libs/foundation/NMLog.h"
#include "libs/networking/NMWebsnippetFeed.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/PopUpButton.h"

#include <QCheckBox>

namespace vela {

namespace {

const bool added = addPreferencePane<HYPrefsDebug>();

constexpr int lowestLevel = -1, highestLevel = 5;

QString titleOfLevel(int level) {
    static const QStringList meanings{"Nothing", "Least", "Normal", "Warnings", "Progress", "Traces", "All Traces"};
    return QStringLiteral("%1 – %2").arg(level).arg(meanings[level - lowestLevel]);
}

// The switches that the pane offers, in pairs of title and user default.
const QList<std::pair<QString, QString>> switches{
    {"Features for debugging", "Debug"},
    {"Hide sensitive texts", "HYObfuscateSensitiveData"},
};

} // namespace

HYPrefsDebug::HYPrefsDebug()
    : SS_PreferencePaneProtocol("Debug", "Various Debugging Settings", "PreferencesDebugIcon") {
    addAction("resetDownloads:",
              [](const ActionSender&) { NMRemoteResourcesController::shared().resetInstalledPackages(); });
    addAction("resetNewsCounter:", [](const ActionSender&) { NMWebsnippetFeed_legacy::velaCastFeed().markAsUnread(); });
}

QWidget* HYPrefsDebug::loadView() {
    Form form(this, Form::Style::Preferences);
    form.bindTo(refOf(&UserDefaults::standard()));
    FormRow* pair = nullptr; // two to a row
    for (const LogDomainSetting& setting : logDomainSettings()) {
        if (setting.domain == LogExport || setting.domain == LogAccounts) continue;
        auto* popup = new PopUpButton;
        popup->setObjectName(setting.key);
        popup->addItem("Default");
        for (int level = lowestLevel; level <= highestLevel; ++level) popup->addItem(titleOfLevel(level));
        popups_.append({&setting, popup});
        QObject::connect(popup, &QComboBox::activated, popup,
                         [this, &setting](int index) { setLogLevel(setting, index); });
        const QString label = setting.key.mid(int(strlen("HYLogDomain"))) + ':';
        if (pair)
            std::exchange(pair, nullptr)->addLabel(label).add(popup);
        else
            pair = &form.row(label, popup);
    }
    if (pair) pair->addLabel({}).add(new QWidget);
    updatePopups();

    form.gap();
    for (const auto& [title, key] : switches) {
        auto* box = form.check(title, key).control<QCheckBox>();
        QObject::connect(box, &QCheckBox::clicked, box,
                         [this] { NotificationCenter::shared().post(HYApplicationDebugFlagDidChange, this); });
    }
    form.gap();
    form.button("Reset Downloads", "resetDownloads:").addButton("Reset News Counter", "resetNewsCounter:");
    return form.view();
}

void HYPrefsDebug::updatePopups() {
    const UserDefaults& defaults = UserDefaults::standard();
    for (auto& [setting, popup] : popups_) {
        if (!defaults.value(setting->key).isValid()) {
            popup->setCurrentIndex(0);
            continue;
        }
        const int index = int(defaults.integerValue(setting->key)) - lowestLevel + 1;
        popup->setCurrentIndex(std::clamp(index, 1, popup->count() - 1));
    }
}

void HYPrefsDebug::setLogLevel(const LogDomainSetting& setting, int index) {
    if (index <= 0) {
        UserDefaults::standard().remove(setting.key);
        return NMLogSetDomainLevel(setting.domain, 1);
    }
    const int level = index - 1 + lowestLevel;
    UserDefaults::standard().setValue(setting.key, level);
    NMLogSetDomainLevel(setting.domain, level);
}

} // namespace vela
