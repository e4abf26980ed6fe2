#include "app/window/editors/controls/FontPanel.h"

#include "app/base/uikit/controls/kit/Form.h"
#include "platform/graphics/FontCatalog.h"
#include "platform/ui/TextField.h"

#include <QFontDatabase>
#include <QGridLayout>
#include <QKeyEvent>
#include <QListWidget>
#include <QPointer>

namespace vela {

// "Inter Thin" is the typeface "Thin" of "Inter", and found there.
static bool isTypefaceOfAnotherFamily(const QString& name) {
    for (qsizetype space = name.indexOf(u' '); space > 0; space = name.indexOf(u' ', space + 1))
        if (QFontDatabase::styles(name.left(space)).contains(name.mid(space + 1))) return true;
    return false;
}

static QStringList familyNames() {
    QStringList names = QFontDatabase::families();
    // The toolkit adds the foundry where several have a family of one name.
    for (QString& name : names) name = name.section(QLatin1String(" ["), 0, 0);
    names.removeDuplicates();
    names.removeIf(isTypefaceOfAnotherFamily);
    return names;
}

QFont FontPanel::fontNamed(const QString& name, QFont base) {
    if (name.isEmpty()) return base;
    const auto* face = FontCatalog::shared().faceNamed(name);
    base.setFamily(face ? face->family : name);
    base.setStyleName(face ? face->style : QString());
    return base;
}

FontPanel::FontPanel(QWidget* parent, const QString& fontName)
    : QWidget(parent, Qt::Tool), families_(new QListWidget), faces_(new QListWidget) {
    static QPointer<FontPanel> open;
    if (const auto before = std::exchange(open, this)) before->close();
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowTitle(QStringLiteral("Fonts"));
    resize(420, 360);

    auto* search = new TextField;
    search->setPlaceholderText(QStringLiteral("Search"));
    auto* grid = new QGridLayout(this);
    grid->setContentsMargins(Form::margin, Form::margin, Form::margin, Form::margin);
    grid->setSpacing(FormRow::gap);
    grid->addWidget(search, 0, 0, 1, 2);
    grid->addWidget(families_, 1, 0);
    grid->addWidget(faces_, 1, 1);
    grid->setColumnStretch(0, 3);
    grid->setColumnStretch(1, 2);
    families_->setAccessibleName(QStringLiteral("Family"));
    faces_->setAccessibleName(QStringLiteral("Typeface"));
    families_->setUniformItemSizes(true);

    const QFont current = fontNamed(fontName, font());
    families_->addItems(familyNames());
    families_->setCurrentItem(families_->findItems(current.family(), Qt::MatchFixedString).value(0));
    showFaces(current.family(), current.styleName());

    connect(search, &TextField::textChanged, this, [this](const QString& wanted) {
        const QSignalBlocker silent(families_);
        for (int row = 0; row < families_->count(); ++row)
            families_->setRowHidden(row, !families_->item(row)->text().contains(wanted, Qt::CaseInsensitive));
    });
    search->onCommand = [this](TextField::Command command) { // on to what was found
        if (command != TextField::Command::Return && command != TextField::Command::Down) return false;
        int row = std::max(families_->currentRow(), 0);
        if (families_->isRowHidden(row))
            for (row = 0; row < families_->count() && families_->isRowHidden(row);) ++row;
        if (row < families_->count()) families_->setCurrentRow(row);
        families_->setFocus();
        return true;
    };
    // The selection, since a list makes its first row the current one when it gets the keyboard.
    connect(families_, &QListWidget::itemSelectionChanged, this, [this] {
        if (families_->selectedItems().isEmpty()) return;
        showFaces(families_->selectedItems().first()->text(),
                  faces_->currentItem() ? faces_->currentItem()->text() : "");
        tellChoice();
    });
    connect(faces_, &QListWidget::itemSelectionChanged, this, &FontPanel::tellChoice);
}

void FontPanel::showFaces(const QString& family, const QString& style) {
    const QSignalBlocker silent(faces_);
    QStringList styles = QFontDatabase::styles(family);
    const auto oddityOf = [&](const QString& one) { // a narrow one has the longer name: "Condensed", not "Book"
        return std::tuple(std::abs(QFontDatabase::weight(family, one) - QFont::Normal),
                          QFontDatabase::italic(family, one), one.size());
    };
    const QString plain = styles.isEmpty() ? QString() : *std::ranges::min_element(styles, {}, oddityOf);
    std::ranges::sort(styles, {}, [&](const QString& one) {
        return std::pair(QFontDatabase::weight(family, one), QFontDatabase::italic(family, one));
    });
    faces_->clear();
    faces_->addItems(styles);
    faces_->setCurrentRow(int(styles.indexOf(styles.contains(style) ? style : plain)));
}

void FontPanel::tellChoice() {
    const QListWidgetItem *family = families_->selectedItems().value(0), *face = faces_->selectedItems().value(0);
    if (family) Q_EMIT fontPicked(FontCatalog::shared().nameOfFace(family->text(), face ? face->text() : QString()));
}

void FontPanel::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Escape) close();
}

} // namespace vela
