#include "app/window/sourcelist/panel/HYSourceRepositoryCellView.h"

#include "app/base/shell/events/Troubles.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/Card.h"
#include "app/base/uikit/controls/kit/HeaderStrip.h"
#include "app/core/sources/HYSource.h"
#include "app/window/sourcelist/panel/HYSourceRepositoryFilterTableView.h"
#include "app/window/sourcelist/panel/SourcePicture.h"
#include "platform/ui/Button.h"
#include "platform/ui/Images.h"

namespace vela {

namespace {

constexpr int plainHeight = 55, pictureInset = 7, textLeft = 88, nameTop = 9, secondLineTop = 28, buttonSide = 18;
constexpr int lineHeight = HYSourceRepositoryFilterTableView::rowHeight;

Button* addButton(QWidget* parent, const QString& name, const QString& image, const QString& toolTip) {
    Button* button = symbolButton(image, {}, toolTip, buttonSide);
    button->setParent(parent);
    button->setObjectName(name);
    return button;
}

void setTriangle(Button& button, bool isOpen) {
    button.setIcon(imageNamed(isOpen ? "DisclosureTriangleDown" : "DisclosureTriangleRight"));
    button.setIconSize({12, 12});
}

} // namespace

HYSourceRepositoryCellView::HYSourceRepositoryCellView(QWidget* parent)
    : SourcePanelCell(parent),
      card_(new Card(this)),
      picture_(new SourcePicture(card_)),
      name_(new Label({}, Font::Name)),
      secondLine_(new Label({}, Font::Note, Tone::Secondary)),
      disclosureButton_(addButton(card_, "disclosureButton", "DisclosureTriangleRight", "Show or hide the settings")),
      addFilterButton_(addButton(card_, "addFilterButton", "FxButton", "Add a filter")),
      expandFiltersButton_(
          addButton(card_, "expandFiltersButton", "DisclosureTriangleRight", "Show or hide the filters")),
      filterTableView_(new HYSourceRepositoryFilterTableView(*this, card_)),
      settingsContainer_(new CardWell(card_)) {
    name_->setParent(card_);
    secondLine_->setParent(card_);
    secondLine_->setObjectName("secondLine");
    picture_->move(pictureInset, pictureInset);
    connect(disclosureButton_, &Button::clicked, this, [this] { source_->isExpanded = !source_->isExpanded(); });
    connect(expandFiltersButton_, &Button::clicked, this,
            [this] { source_->filtersExpanded = !source_->filtersExpanded(); });
    connect(addFilterButton_, &Button::clicked, this, [this] {
        if (const auto listener = delegate.lock()) listener->cellViewAddFilter(*this);
    });
}

int HYSourceRepositoryCellView::headHeight(const HYSource& source) {
    const int moreFilters = source.filtersExpanded() ? std::max(0, source.filters.size() - 1) : 0;
    return plainHeight + moreFilters * lineHeight;
}

int HYSourceRepositoryCellView::rowHeight(const HYSource& source, const QWidget* settings, int width) {
    const int head = Card::distance + headHeight(source);
    if (!settings) return head;
    return head + (settings->hasHeightForWidth() ? settings->heightForWidth(width - 2 * Card::distance)
                                                 : settings->sizeHint().height());
}

QWidget* HYSourceRepositoryCellView::filterButtonView() const {
    return addFilterButton_;
}

void HYSourceRepositoryCellView::setSource(const Ref<HYSource>& source) {
    if (std::exchange(source_, source) == source) return;
    stopFollowing();
    if (!source) return filterTableView_->setFilters({});
    follow(source, "name", [this] { name_->setText(source_->name()); });
    follow(source, "isExpanded", [this] { setTriangle(*disclosureButton_, source_->isExpanded()); });
    follow(source, "canAddFilter", [this] { layOut(); });
    for (const char* key : {"sourceRepositoryIcon", "layerSettingIcon", "tallyState", "troubles.shown"})
        follow(source, key, [this] { picture_->showSource(*source_); });
    for (const char* key : {"filters", "filtersExpanded", "summaryLine", "troubles.shown"})
        follow(source, key, [this] { updateFiltersTable(); });
}

void HYSourceRepositoryCellView::setSettingsView(QWidget* settings) {
    const bool isHere = settings_ && settings_->parentWidget() == settingsContainer_; // another cell may have taken it
    if (isHere && settings_ == settings) return;
    if (isHere) settings_->setParent(nullptr);
    settings_ = settings;
    if (settings) {
        settingsContainer_->layout()->addWidget(settings);
        settings->show();
    }
    layOut();
}

void HYSourceRepositoryCellView::prepareForReuse() {
    setSettingsView(nullptr);
    setSource(nullptr);
}

void HYSourceRepositoryCellView::rename(const QString& name) {
    source_->setName(name);
}

void HYSourceRepositoryCellView::selectionDidChange() {
    card_->setColor(isSelected() ? themeFor(this).sourceRepositoryCellColorSelected : QColor());
}

void HYSourceRepositoryCellView::updateFiltersTable() {
    const auto filters = source_->filters();
    const bool isFolded = filters.size() > 1 && !source_->filtersExpanded();
    filterTableView_->setFilters(filters);
    filterTableView_->setVisible(!filters.isEmpty() && !isFolded);
    const QString trouble = source_->troubles->gravest().text;
    const QString summary = trouble.isEmpty() ? source_->summaryLine() : trouble;
    secondLine_->setText(isFolded ? QStringLiteral("%1 Filters").arg(filters.size()) : summary);
    setTone(secondLine_, trouble.isEmpty() || isFolded ? Tone::Secondary : Tone::Error);
    secondLine_->setVisible(filters.isEmpty() || isFolded);
    expandFiltersButton_->setVisible(filters.size() > 1);
    setTriangle(*expandFiltersButton_, !isFolded);
    layOut();
}

void HYSourceRepositoryCellView::layOut() {
    if (!source_) return;
    card_->setGeometry(rect().adjusted(Card::distance, Card::distance, -Card::distance, 0));
    const int right = card_->width() - buttonSide - 2, head = headHeight(*source_);
    disclosureButton_->move(right, (plainHeight - buttonSide) / 2);

    const bool offersFilter = mouseInside() && source_->canAddFilter();
    addFilterButton_->setVisible(offersFilter);
    addFilterButton_->move(right - buttonSide, nameTop);
    name_->setGeometry(textLeft, nameTop, right - textLeft - (offersFilter ? buttonSide : 0), lineHeight);

    expandFiltersButton_->move(textLeft - 5, secondLineTop);
    const int left = expandFiltersButton_->isHidden() ? textLeft : expandFiltersButton_->geometry().right();
    secondLine_->setGeometry(left, secondLineTop, right - left, lineHeight);
    filterTableView_->setGeometry(left, secondLineTop, right - left, lineHeight + head - plainHeight);

    settingsContainer_->setVisible(settings_);
    settingsContainer_->setGeometry(0, head, card_->width(), std::max(0, card_->height() - head));
}

} // namespace vela
