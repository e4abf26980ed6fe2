#include "app/accounts/views/AccountControls.h"

#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Card.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "libs/accounts/NMAccount.h"
#include "libs/accounts/web/WebServices.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Images.h"

#include <QHBoxLayout>
#include <QPainter>

namespace vela {

namespace {

constexpr int pictureSide = 32, serviceRowHeight = 50;

void showPicture(QLabel& view, const QIcon& picture, int side) {
    view.setPixmap(picture.pixmap({side, side}, view.devicePixelRatioF()));
}

QHBoxLayout* rowWithPicture(QWidget* cell, QLabel* picture) {
    auto* row = new QHBoxLayout(cell);
    row->setContentsMargins(Form::margin, 0, Form::margin, 0);
    row->setSpacing(FormRow::gap);
    picture->setFixedSize(pictureSide, pictureSide);
    row->addWidget(picture);
    return row;
}

} // namespace

NMAccountsTableCellView::NMAccountsTableCellView(const Ref<NMAccount>& account) {
    auto* picture = new QLabel;
    QHBoxLayout* row = rowWithPicture(this, picture);
    auto* names = new QVBoxLayout;
    names->setSpacing(0);
    names->addStretch();
    names->addWidget(new Label(account->userName, Font::Name));
    names->addWidget(new Label(account->serviceName(), Font::Note));
    names->addStretch();
    row->addLayout(names, 1);
    if (!account->isValid() || !account->isServiceSetUp()) {
        auto* warning = new QLabel;
        showPicture(*warning, imageNamed("Warning"), pictureSide / 2);
        row->addWidget(warning);
    }
    picture_ = account->userImage.observe(
        account.get(),
        [picture, shown = account.get()](const QImage&) { showPicture(*picture, shown->image(), pictureSide); },
        New | Initial);
}

NMWebServiceAccountCell::NMWebServiceAccountCell(const NMAccount& placeholder) {
    setObjectName(placeholder.serviceName());
    setAccessibleName(placeholder.serviceName());
    setFixedHeight(serviceRowHeight);
    setAttribute(Qt::WA_Hover);
    setFocusPolicy(Qt::TabFocus);
    auto* picture = new QLabel;
    showPicture(*picture, placeholder.serviceImage(), pictureSide);
    QHBoxLayout* row = rowWithPicture(this, picture);
    row->addWidget(new Label(placeholder.serviceName(), Font::Name), 1);
    const QString note = !traitsOf(placeholder.serviceType()).isUsed ? "Nothing uses it"
                         : !placeholder.isServiceSetUp()             ? "Not set up"
                                                                     : "";
    if (!note.isEmpty()) row->addWidget(new Label(note, Font::Note, Tone::Secondary));
}

void NMWebServiceAccountCell::paintEvent(QPaintEvent*) {
    const HYTheme& theme = themeFor(this);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    Card::draw(painter, QRectF(rect()).adjusted(0, 0, 0, -2),
               underMouse() || isDown() ? theme.sourceRepositoryCellColorSelected : theme.sourceRepositoryCellColor,
               hasFocus() ? theme.selectionColor : QColor());
}

QProgressBar* activityIndicator() {
    auto* indicator = new QProgressBar;
    indicator->setRange(0, 0);
    indicator->setTextVisible(false);
    indicator->setFixedWidth(pictureSide * 2);
    indicator->hide();
    return indicator;
}

void editWebServices() {
    const WebServices& services = WebServices::shared();
    if (const auto made = services.createFileIfMissing(); !made)
        Alert::forError(made.error()).beginSheet(nullptr, [](int, bool) {});
    else if (!openFile(services.path()))
        revealFiles({services.path()});
}

QLabel* selectableText(const QString& text) {
    QLabel* label = wrappingLabel(text, Font::Text, Tone::Primary);
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    return label;
}

} // namespace vela
