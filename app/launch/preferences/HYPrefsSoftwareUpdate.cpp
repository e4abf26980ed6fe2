#include "app/launch/preferences/HYPrefsSoftwareUpdate.h"

#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/launch/services/NMSoftwareUpdateController.h"
#include "libs/foundation/BundleInformation.h"
#include "libs/networking/NMFeedParameterController.h"
#include "libs/networking/WebAddresses.h"
#include "platform/data/Bundle.h"
#include "platform/data/UserDefaults.h"
#include "platform/ui/Popover.h"

#include <QHeaderView>
#include <QTableWidget>
#include <QVBoxLayout>

namespace vela {

namespace {

const bool added = addPreferencePane([] { return hasMakersServers() ? make<HYPrefsSoftwareUpdate>() : nullptr; });

constexpr char standardText[] =
    "Software Update will automatically check with the Nemba Software server for new versions "
    "of %@ depending on the settings below.";
constexpr char betaText[] =
    "You are running a pre-release version of %@. To keep you up to date Software Update will automatically look for a "
    "new pre-release or release version once a day.";

} // namespace

HYPrefsSoftwareUpdate::HYPrefsSoftwareUpdate()
    : SS_PreferencePaneProtocol("Software Update", "Settings for Software Update", "PreferencesUpdateIcon") {
    addAction("checkNow:", [](const ActionSender&) { NMSoftwareUpdateController::shared().checkForUpdates(); });
    addAction("showDetailsWindow:", [this](const ActionSender&) { showDetailsWindow(); });
}

void HYPrefsSoftwareUpdate::setup() {
    showBetaVersions = NMSoftwareUpdateController::showBetaBuilds();
    runningBetaVersion = isPrereleaseVersion();
    betaToken_ = showBetaVersions.observe(this, &NMSoftwareUpdateController::setShowBetaBuilds);
}

void HYPrefsSoftwareUpdate::updateDescription() {
    const bool isBeta = runningBetaVersion() && allowsBetaVersionUpdates();
    enableBetaVersionOption = !isBeta && allowsBetaVersionUpdates();
    QString text = Bundle::main().localizedString(isBeta ? betaText : standardText, {}, "SoftwareUpdatePreferences");
    descriptiveText = text.replace("%@", fullProductName());
}

QWidget* HYPrefsSoftwareUpdate::loadView() {
    updateDescription();
    const auto defaults = refOf(&UserDefaults::standard());
    Form form(this, Form::Style::Preferences);
    form.wide(wrappingLabel(descriptiveText(), Font::Text, Tone::Primary));
    form.gap();
    form.bindTo(defaults).check("Check for new versions automatically", SoftwareUpdateAutomaticChecks);
    form.bindTo(refOf(this))
        .check("Offer pre-release versions, too", "showBetaVersions")
        .enabledIf("enableBetaVersionOption");
    form.bindTo(defaults).check("Send an anonymous description of this computer", SoftwareUpdateSendsProfile);
    form.gap();
    detailsButton_ =
        form.button("Check Now", "checkNow:").addButton("Show Description…", "showDetailsWindow:").control();
    return form.view();
}

QVariantList HYPrefsSoftwareUpdate::withoutApplicationEntries(const QVariantList& parameters) {
    static const QStringList application{"feedtype", "appName", "appVersion", "lang", "versionString", "locale"};
    QVariantList result = parameters;
    result.removeIf([](const QVariant& entry) { return application.contains(entry.toMap().value("key").toString()); });
    return result;
}

QVariantList HYPrefsSoftwareUpdate::profileData() {
    return withoutApplicationEntries(NMFeedParameterController::feedParameters(true));
}

void HYPrefsSoftwareUpdate::showDetailsWindow() {
    Queue::global().async([weak = weakOf(this)] {
        Queue::main().async([weak, profile = profileData()] {
            auto self = weak.lock();
            if (!self || !self->detailsButton_) return;
            auto details = make<HYPrefsSoftwareUpdateDetailsView>();
            details->profileData = profile;
            self->popover_ = make<Popover>(details, Popover::Behavior::SemiTransient);
            self->popover_->show(self->detailsButton_, Popover::Edge::Right);
        });
    });
}

QWidget* HYPrefsSoftwareUpdateDetailsView::loadView() {
    auto* table = new QTableWidget(int(profileData.size()), 2);
    for (int row = 0; row < profileData.size(); ++row) {
        const QVariantMap entry = profileData[row].toMap();
        table->setItem(row, 0, new QTableWidgetItem(entry.value("displayKey").toString()));
        table->setItem(row, 1, new QTableWidgetItem(entry.value("displayValue").toString()));
    }
    table->setEditTriggers(QAbstractItemView::NoEditTriggers);
    table->setSelectionMode(QAbstractItemView::NoSelection);
    table->setFocusPolicy(Qt::NoFocus);
    table->setShowGrid(false);
    table->setFrameShape(QFrame::NoFrame);
    table->verticalHeader()->hide();
    table->horizontalHeader()->hide();
    table->setWordWrap(false);
    table->resizeColumnsToContents();
    table->resizeRowsToContents();
    table->horizontalHeader()->setStretchLastSection(true);
    table->viewport()->setBackgroundRole(QPalette::Window);
    table->setFixedSize(420, 220);
    auto* view = new QWidget; // round corners need a margin
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(12, 12, 12, 12);
    column->addWidget(table);
    return view;
}

} // namespace vela
