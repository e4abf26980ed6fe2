/*
 * Builds the pane for software updates and a popover that lists feed parameters about this
 * computer. setup takes the state of pre-release versions from the update controller and passes
 * later changes back to it. loadView computes the text first, then binds two checkboxes to the
 * user defaults and one to this object's own properties. For the popover, showDetailsWindow
 * collects the data on a background queue and returns to the main queue to show it.
 */
#include "launch/preferences/HYPrefsSoftwareUpdate.h"

#include "data/Bundle.h"
#include "data/UserDefaults.h"
#include "foundation/BundleInformation.h"
#include "launch/services/NMSoftwareUpdateController.h"
#include "networking/NMFeedParameterController.h"
#include "ui/Binding.h"
#include "ui/Popover.h"

#include <QCheckBox>
#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QTableWidget>
#include <QVBoxLayout>

namespace vela {

namespace {

const bool added = addPreferencePane<HYPrefsSoftwareUpdate>();

// The "%@" in both texts gives way to the product's name in updateDescription, after the lookup of
// a translation, so translations have to keep it.
constexpr char standardText[] =
    "Software Update will automatically check with the Nemba Software server for new versions "
    "of %@ depending on the settings below.";
constexpr char betaText[] =
    "You are running a pre-release version of %@. To keep you up to date Software Update will automatically look for a "
    "new pre-release or release version once a day.";

QCheckBox* boundCheckBox(const QString& title, const Ref<Object>& object, const QString& key) {
    auto* box = new QCheckBox(title);
    bindControl(box, "value", object, key);
    return box;
}

} // namespace

HYPrefsSoftwareUpdate::HYPrefsSoftwareUpdate()
    : SS_PreferencePaneProtocol("Software Update", "Settings for Software Update", "PreferencesUpdateIcon") {}

void HYPrefsSoftwareUpdate::setup() {
    // Set before observe is called, so that taking over the controller's value isn't reported back
    // to it as a change.
    showBetaVersions = NMSoftwareUpdateController::showBetaBuilds();
    runningBetaVersion = isPrereleaseVersion();
    betaToken_ = showBetaVersions.observe(this, &NMSoftwareUpdateController::setShowBetaBuilds);
}

void HYPrefsSoftwareUpdate::updateDescription() {
    // There are three cases. A pre-release with such updates allowed shows the beta text and
    // disables the option, since it looks for them anyway. A release with them allowed shows the
    // standard text and enables the option. Where they aren't allowed, the standard text stands
    // with the option disabled.
    const bool isBeta = runningBetaVersion() && allowsBetaVersionUpdates();
    enableBetaVersionOption = !isBeta && allowsBetaVersionUpdates();
    QString text = Bundle::main().localizedString(isBeta ? betaText : standardText, {}, "SoftwareUpdatePreferences");
    descriptiveText = text.replace("%@", fullProductName());
}

QWidget* HYPrefsSoftwareUpdate::loadView() {
    // Must come before the label is made, which copies the text once and doesn't follow later
    // changes.
    updateDescription();
    const auto self = refOf(this);
    const auto defaults = refOf(&UserDefaults::standard());
    auto* view = new QWidget;
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(32, 24, 32, 24);
    column->setSpacing(10);

    auto* text = new QLabel(descriptiveText());
    text->setWordWrap(true);
    text->setFixedWidth(440);
    column->addWidget(text);
    column->addSpacing(6);
    column->addWidget(boundCheckBox("Check for new versions automatically", defaults, SoftwareUpdateAutomaticChecks));
    // Two bindings act on this box: one for whether it is ticked, one for whether it can be
    // changed. Their keys must match the names of this object's properties.
    QCheckBox* beta = boundCheckBox("Offer pre-release versions, too", self, "showBetaVersions");
    bindControl(beta, "enabled", self, "enableBetaVersionOption");
    column->addWidget(beta);
    column->addWidget(
        boundCheckBox("Send an anonymous description of this computer", defaults, SoftwareUpdateSendsProfile));
    column->addSpacing(6);

    auto* row = new QHBoxLayout;
    auto* check = new QPushButton("Check Now");
    QObject::connect(check, &QPushButton::clicked, view,
                     [] { NMSoftwareUpdateController::shared().checkForUpdates(); });
    auto* details = new QPushButton("Show Description…");
    // Kept as the place at which showDetailsWindow attaches the popover.
    detailsButton_ = details;
    QObject::connect(details, &QPushButton::clicked, view, [this] { showDetailsWindow(); });
    row->addWidget(check);
    row->addWidget(details);
    row->addStretch();
    column->addLayout(row);
    return view;
}

QVariantList HYPrefsSoftwareUpdate::withoutApplicationEntries(const QVariantList& parameters) {
    static const QStringList application{"feedtype", "appName", "appVersion", "lang", "versionString", "locale"};
    QVariantList result = parameters;
    // Drops what describes the application rather than the computer. An entry without "key" yields
    // an empty string, which isn't in the list, and so stays.
    result.removeIf([](const QVariant& entry) { return application.contains(entry.toMap().value("key").toString()); });
    return result;
}

// Runs on a background queue when called by showDetailsWindow, so it must not touch widgets.
QVariantList HYPrefsSoftwareUpdate::profileData() {
    return withoutApplicationEntries(NMFeedParameterController::feedParameters(true));
}

void HYPrefsSoftwareUpdate::showDetailsWindow() {
    // Only a weak reference goes along, so a pane that is closed meanwhile isn't kept alive by the
    // work.
    Queue::global().async([weak = weakOf(this)] {
        // The capture calls profileData here, still on the background queue; the main queue just
        // receives the finished list.
        Queue::main().async([weak, profile = profileData()] {
            auto self = weak.lock();
            // By now the pane or its button may be gone, and then there is nothing to attach a
            // popover to.
            if (!self || !self->detailsButton_) return;
            auto details = make<HYPrefsSoftwareUpdateDetailsView>();
            // Has to be set before the popover loads the view, because loadView reads the rows
            // only once.
            details->profileData = profile;
            // Held by the pane, since the popover has to last beyond this function; a further
            // click replaces it.
            self->popover_ = make<Popover>(details, Popover::Behavior::SemiTransient);
            self->popover_->show(self->detailsButton_, Popover::Edge::Right);
        });
    });
}

// Lays out the parameters as a plain table of two columns that can be neither edited nor selected.
// An entry without a display text leaves its cell empty.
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
    // The first column keeps the width of its contents, and the second takes the rest of the fixed
    // width.
    table->horizontalHeader()->setStretchLastSection(true);
    // Gives the table the background of a window instead of that of an input field.
    table->viewport()->setBackgroundRole(QPalette::Window);
    table->setFixedSize(420, 220);
    auto* view = new QWidget; // round corners need a margin
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(12, 12, 12, 12);
    column->addWidget(table);
    return view;
}

} // namespace vela
