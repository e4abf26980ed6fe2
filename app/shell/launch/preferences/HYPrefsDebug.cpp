/*
 * Builds the pane that sets the log level of single domains, switches some defaults for debugging
 * and resets downloads and the news counter. loadView makes a popup for each domain that it
 * offers, keeps it in popups_ and lets updatePopups select what is stored. A choice by the user
 * goes to setLogLevel, which stores the level and applies it to the log at once. In each popup,
 * index 0 stands for "nothing stored" and the levels follow from index 1.
 */
#include "launch/preferences/HYPrefsDebug.h"

#include "data/UserDefaults.h"
#include "foundation/NMLog.h"
#include "launch/LogSetup.h"
#include "networking/NMWebsnippetFeed.h"
#include "object/NotificationCenter.h"
#include "shell/packages/NMRemoteResourcesController.h"
#include "ui/Binding.h"
#include "ui/PopUpButton.h"

#include <QCheckBox>
#include <QGridLayout>
#include <QLabel>
#include <QPushButton>

namespace vela {

namespace {

const bool added = addPreferencePane<HYPrefsDebug>();

// Both ends are included, which makes seven levels; titleOfLevel needs a title for each, so the
// range and its list must change together.
constexpr int lowestLevel = -1, highestLevel = 5;

QString titleOfLevel(int level) {
    static const QStringList meanings{"Nothing", "Least", "Normal", "Warnings", "Progress", "Traces", "All Traces"};
    // Level -1 takes the first title, "Nothing", and level 1 the third, "Normal".
    return QStringLiteral("%1 – %2").arg(level).arg(meanings[level - lowestLevel]);
}

// Those that the pane offers, in pairs of title and user default.
const QList<std::pair<QString, QString>> switches{
    {"Features for debugging", "Debug"},
    {"Copy frames of captured screens", "HYScreenCaptureSourceCopyBuffer"},
    {"Hide sensitive texts", "HYObfuscateSensitiveData"},
};

} // namespace

HYPrefsDebug::HYPrefsDebug()
    : SS_PreferencePaneProtocol("Debug", "Various Debugging Settings", "PreferencesDebugIcon") {}

QWidget* HYPrefsDebug::loadView() {
    auto* view = new QWidget;
    auto* grid = new QGridLayout(view);
    grid->setContentsMargins(32, 24, 32, 24);
    grid->setHorizontalSpacing(12);
    grid->setVerticalSpacing(8);
    constexpr int rows = 7;
    int i = 0;
    for (const LogDomainSetting& setting : logDomainSettings()) {
        // These two get no popup. As i isn't raised for them, they leave no hole in the grid
        // either.
        if (setting.domain == LogExport || setting.domain == LogAccounts) continue;
        auto* popup = new PopUpButton;
        popup->setObjectName(setting.key);
        popup->addItem("Default");
        for (int level = lowestLevel; level <= highestLevel; ++level) popup->addItem(titleOfLevel(level));
        // Keeps the address of the setting, as the handler below does, so the list of settings
        // must outlive the pane's view.
        popups_.append({&setting, popup});
        // Qt sends activated only for a choice by the user, so the selection made in updatePopups
        // isn't written back.
        QObject::connect(popup, &QComboBox::activated, view,
                         [this, &setting](int index) { setLogLevel(setting, index); });
        // Fills seven rows, then moves three columns on: the tenth popup, i = 9, stands in row 2
        // with its label in column 3 and itself in column 4.
        const int column = i / rows * 3; // with a gap between the pairs
        // Cuts off the first letters of the key by count alone, so each key has to begin with
        // "HYLogDomain".
        grid->addWidget(new QLabel(setting.key.mid(int(strlen("HYLogDomain"))) + ':'), i % rows, column,
                        Qt::AlignRight | Qt::AlignVCenter);
        grid->addWidget(popup, i % rows, column + 1);
        ++i;
    }
    grid->setColumnMinimumWidth(2, 16);
    updatePopups();

    auto* below = new QVBoxLayout;
    below->setContentsMargins(0, 14, 0, 0);
    below->setSpacing(8);
    for (const auto& [title, key] : switches) {
        auto* box = new QCheckBox(title);
        bindControl(box, "value", refOf(&UserDefaults::standard()), key);
        // Each of the boxes posts this, not just the one for "Debug".
        QObject::connect(box, &QCheckBox::clicked, view,
                         [this] { NotificationCenter::shared().post(HYApplicationDebugFlagDidChange, this); });
        below->addWidget(box);
    }
    auto* buttons = new QHBoxLayout;
    auto* downloads = new QPushButton("Reset Downloads");
    QObject::connect(downloads, &QPushButton::clicked, view,
                     [] { NMRemoteResourcesController::shared().resetInstalledPackages(); });
    auto* news = new QPushButton("Reset News Counter");
    QObject::connect(news, &QPushButton::clicked, view, [] { NMWebsnippetFeed_legacy::velaCastFeed().markAsUnread(); });
    buttons->addWidget(downloads);
    buttons->addWidget(news);
    buttons->addStretch();
    below->addSpacing(6);
    below->addLayout(buttons);
    // Stands below the last row of popups and spans the five columns of two pairs with their gap,
    // enough for 14 domains.
    grid->addLayout(below, rows, 0, 1, 5);
    return view;
}

void HYPrefsDebug::updatePopups() {
    const UserDefaults& defaults = UserDefaults::standard();
    for (auto& [setting, popup] : popups_) {
        if (!defaults.value(setting->key).isValid()) {
            popup->setCurrentIndex(0);
            continue;
        }
        // A stored 1 gives index 3, "Normal". Values outside the range are clamped to the nearest
        // level, and never to 0, which would claim that nothing is stored.
        const int index = int(defaults.integerValue(setting->key)) - lowestLevel + 1;
        popup->setCurrentIndex(std::clamp(index, 1, popup->count() - 1));
    }
}

void HYPrefsDebug::setLogLevel(const LogDomainSetting& setting, int index) {
    // Removes the key instead of storing 1, so that updatePopups shows "Default" again; the
    // running log returns to level 1.
    if (index <= 0) {
        UserDefaults::standard().remove(setting.key);
        return NMLogSetDomainLevel(setting.domain, 1);
    }
    // The reverse of the sum in updatePopups: index 3 gives level 1.
    const int level = index - 1 + lowestLevel;
    UserDefaults::standard().setValue(setting.key, level);
    NMLogSetDomainLevel(setting.domain, level);
}

} // namespace vela
