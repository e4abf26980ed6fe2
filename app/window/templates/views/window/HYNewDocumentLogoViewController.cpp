#include "app/window/templates/views/window/HYNewDocumentLogoViewController.h"

#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/window/templates/views/ShowRow.h"
#include "platform/data/Bundle.h"
#include "platform/data/Values.h"
#include "platform/ui/Images.h"

#include <QVBoxLayout>

namespace vela {

namespace {

QString versionLine() {
    const auto version = stringValue(Bundle::main().information("CFBundleShortVersionString"));
    const auto build = stringValue(Bundle::main().information("CFBundleVersion"));
    if (version && build == "REVISION_NUMBER_PLACEHOLDER") return "Version " + *version; // a build without a number
    if (version && build) return QStringLiteral("Version %1 (%2)").arg(*version, *build);
    HYDiagnostics::shared().reportErrorWithMessage(
        "The velaCast version can't be shown because the Bundle data is missing.");
    return {};
}

} // namespace

QWidget* HYNewDocumentLogoViewController::loadView() {
    constexpr QSize logoSize(132, 132);
    constexpr int logoTop = 122;
    auto* view = new QWidget;
    view->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Expanding);
    auto* column = new QVBoxLayout(view);
    column->setContentsMargins(ShowRow::margin, logoTop, ShowRow::margin, 0);
    column->setSpacing(6);
    auto* logo = new QLabel;
    logo->setPixmap(imageNamed("velaCast").pixmap(logoSize, view->devicePixelRatio()));
    for (QLabel* line : std::initializer_list<QLabel*>{logo, new Label("velaCast", Font::Clock),
                                                       new Label(versionLine(), Font::Note, Tone::Secondary)}) {
        line->setAlignment(Qt::AlignCenter);
        column->addWidget(line);
    }
    column->addStretch();
    return view;
}

} // namespace vela
