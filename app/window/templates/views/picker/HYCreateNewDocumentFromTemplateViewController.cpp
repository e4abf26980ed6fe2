#include "app/window/templates/views/picker/HYCreateNewDocumentFromTemplateViewController.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/shell/diagnostics/HYDiagnostics.h"
#include "app/base/shell/packages/NMRemoteResourcesController.h"
#include "app/base/uikit/controls/HYTheme.h"
#include "app/base/uikit/controls/kit/DefaultButton.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/base/uikit/controls/values/HYVideoDimensionViewModel.h"
#include "app/base/uikit/controls/views/HYThemeView.h"
#include "app/core/document/HYDocumentController.h"
#include "app/core/document/ShowChanges.h"
#include "app/core/document/ShowPackage.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowMetadata.h"
#include "app/core/show/HYShowSettings.h"
#include "app/window/templates/TemplateFiles.h"
#include "app/window/templates/views/ShowRow.h"
#include "platform/data/Bundle.h"
#include "platform/data/UserDefaults.h"
#include "platform/ui/Alert.h"
#include "platform/ui/PlainSigns.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/TextField.h"

#include <QGridLayout>

namespace vela {

namespace {

const QString WidthKey = QStringLiteral("NewDocumentDefaultWidth"),
              HeightKey = QStringLiteral("NewDocumentDefaultHeight"), FPSKey = QStringLiteral("NewDocumentDefaultFPS");
constexpr int PopUpWidth = 220;

const HYMovieUtilities& utilities() {
    return HYMovieUtilities::sharedUtilities();
}

Ref<HYVideoDimensionViewModel> makeDimensionModel() {
    const QList<MediaTime> rates(utilities().frameRates.begin(), utilities().frameRates.end());
    QStringList texts;
    for (const MediaTime& rate : rates) texts += utilities().displayValueForFrameRate(rate);
    return make<HYVideoDimensionViewModel>(utilities().videoDimensions, rates, texts);
}

QSize sizeOf(const VideoDimension& preset) {
    return {preset[HYDimensionKey::width].toInt(), preset[HYDimensionKey::height].toInt()};
}

// Thousands may be typed with dots or commas.
std::optional<int> numberIn(const TextField& field) {
    bool isNumber = false;
    const int number = inPlainSigns(field.text()).remove('.').remove(',').toInt(&isNumber);
    return isNumber ? std::optional(number) : std::nullopt;
}

// The nearest size that a show can have.
QSize possibleSize(int width, int height) {
    return {std::clamp(width, utilities().minWidth, utilities().maxWidth),
            std::clamp(height, utilities().minHeight, utilities().maxHeight)};
}

// What can't be stays as the template has it.
void applyFormat(HYDocument& document, const QSize& size, const std::optional<MediaTime>& rate) {
    HYShowSettings& settings = *document.showController->showSettings;
    document.showController->showMetadata->title = QString();
    if (utilities().validateWidth(size.width())) settings.width = size.width();
    if (utilities().validateHeight(size.height())) settings.height = size.height();
    if (rate && utilities().validateFrameRate(*rate)) settings.frameRate = *rate;
}

} // namespace

HYCreateNewDocumentFromTemplateViewController::HYCreateNewDocumentFromTemplateViewController()
    : videoDimensionViewModel_(makeDimensionModel()) {}

QWidget* HYCreateNewDocumentFromTemplateViewController::loadView() {
    addAction("createNewDocumentButtonClicked:", [this](auto&) { createNewDocument(); });
    auto* view = new HYThemeView(HYTheme::sharedTheme().windowFrameBackgroundColor);
    view->setFixedHeight(panelHeight);
    auto* grid = new QGridLayout(view);
    grid->setContentsMargins(ShowRow::margin, 16, ShowRow::margin, ShowRow::margin);
    grid->addWidget(templateNameTextField_ = new Label({}, Font::Name), 0, 0, Qt::AlignTop);
    grid->setRowStretch(0, 1);
    grid->addWidget(allSettings_ = makeSettings(), 1, 0);
    createNewDocumentButton_ = defaultButton("Create Show", "createNewDocumentButtonClicked:");
    createNewDocumentButton_->setFixedSize(ShowRow::buttonWidth, ShowRow::buttonHeight);
    grid->addWidget(createNewDocumentButton_, 1, 0, Qt::AlignRight | Qt::AlignBottom);
    return view;
}

QWidget* HYCreateNewDocumentFromTemplateViewController::makeSettings() {
    dimensionsPopup_ = new PopUpButton;
    dimensionsPopup_->setObjectName("dimensionsPopup");
    for (const VideoDimension& preset : videoDimensionViewModel_->videoDimensions()) {
        const QString name = preset[HYDimensionKey::name].toString();
        if (name.isEmpty()) continue;
        const QSize size = sizeOf(preset);
        if (preset[HYDimensionKey::editable].toBool())
            dimensionsPopup_->addItem(name, QSize());
        else
            dimensionsPopup_->addItem(QStringLiteral("%1 (%2 × %3)").arg(name).arg(size.width()).arg(size.height()),
                                      size);
        if (preset[HYDimensionKey::separator].toBool()) dimensionsPopup_->addSeparatorItem();
    }
    frameRatePopup_ = new PopUpButton;
    frameRatePopup_->setObjectName("frameRatePopup");
    for (const QString& text : videoDimensionViewModel_->frameRateStrings()) frameRatePopup_->addItem(text);
    QObject::connect(dimensionsPopup_, &QComboBox::activated, dimensionsPopup_, [this] { selectTemplateDimension(); });
    QObject::connect(frameRatePopup_, &QComboBox::textActivated, frameRatePopup_,
                     [](const QString& text) { UserDefaults::standard().setValue(FPSKey, text); });

    Form form(this, Form::Style::SourceCard);
    form.row("Video size:", dimensionsPopup_).add(customDimensions_ = makeCustomDimensions());
    form.row("Frame rate:", frameRatePopup_);
    QWidget* settings = form.view();
    settings->layout()->setContentsMargins(0, 0, 0, 0);
    for (PopUpButton* popUp : {dimensionsPopup_, frameRatePopup_}) popUp->setFixedWidth(PopUpWidth);
    return settings;
}

QWidget* HYCreateNewDocumentFromTemplateViewController::makeCustomDimensions() {
    const auto makeField = [this](const QString& name, std::function<QWidget*()> next) {
        auto* field = new TextField;
        field->setObjectName(name);
        field->setAccessibleName(name);
        field->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
        field->setFixedSize(FormRow::numberWidth - 16, FormRow::controlHeight);
        field->onCommand = [this, next](TextField::Command command) {
            using enum TextField::Command;
            if (command != Return && command != Tab && command != Down) return false;
            next()->setFocus(Qt::TabFocusReason);
            updateCustomDimensionsFromUserInput();
            return true;
        };
        return field;
    };
    auto* view = new QWidget;
    auto* row = new QHBoxLayout(view);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(FormRow::gap);
    row->addWidget(widthTextField_ = makeField("Width", [this] { return heightTextField_; }));
    row->addWidget(new Label("×", Font::Text, Tone::Secondary));
    row->addWidget(heightTextField_ = makeField("Height", [this] { return createNewDocumentButton_; }));
    row->addWidget(aspectRatioTextField_ = new Label({}, Font::Text, Tone::Secondary), 1);
    return view;
}

void HYCreateNewDocumentFromTemplateViewController::reloadData(const Ref<HYShowSettingsDocumentSegment>& segment,
                                                               HYDocumentTemplateCategorie category) {
    view();
    // When only the list was read anew, what the user has chosen meanwhile stays. Another template may have its place.
    const auto& format = *segment->showSettings;
    const bool isSame = documentSegment_ && documentSegment_->fileURL == segment->fileURL &&
                        documentSegment_->showSettings->videoDimensions() == format.videoDimensions() &&
                        documentSegment_->showSettings->frameRate() == format.frameRate();
    documentSegment_ = segment;
    isUserTemplate_ = category == HYDocumentTemplateCategorie::userDefined;
    if (!isSame) {
        loadLastSelectedFPS();
        loadLastSelectedDimensions();
    }

    const QString title =
        segment->package ? segment->package->titles.value("en", "-") : templateName(segment->fileURL) + " Settings:";
    templateNameTextField_->setText(needsDownload() ? title + " - Please download first" : title);
    allSettings_->setVisible(!needsDownload());
    createNewDocumentButton_->setVisible(!needsDownload());
}

bool HYCreateNewDocumentFromTemplateViewController::needsDownload() const {
    return documentSegment_->package && !NMRemoteResourcesController::shared().isInstalled(*documentSegment_->package);
}

void HYCreateNewDocumentFromTemplateViewController::loadLastSelectedFPS() {
    const QString wanted = isUserTemplate_
                               ? utilities().displayValueForFrameRate(documentSegment_->showSettings->frameRate())
                               : UserDefaults::standard().stringValue(FPSKey);
    frameRatePopup_->setCurrentText(frameRatePopup_->findText(wanted) >= 0 ? wanted : QStringLiteral("25"));
    UserDefaults::standard().setValue(FPSKey, frameRatePopup_->currentText());
}

QSize HYCreateNewDocumentFromTemplateViewController::fetchSavedDimensions() const {
    const UserDefaults& defaults = UserDefaults::standard();
    const QSize size = isUserTemplate_ ? documentSegment_->showSettings->videoDimensions()
                                       : QSize(defaults.value(WidthKey).toInt(), defaults.value(HeightKey).toInt());
    return size.isNull() ? QSize(1280, 720) : size;
}

void HYCreateNewDocumentFromTemplateViewController::loadLastSelectedDimensions() {
    QSize size = fetchSavedDimensions();
    if (documentSegment_->preferredAspectRatio) {
        const QSize own = documentSegment_->showSettings->videoDimensions();
        if (const auto nearest = videoDimensionViewModel_->nearestVideoDimensionFor(own.height(), own.width()))
            size = sizeOf(*nearest);
    }
    if (!dimensionsPopup_->selectItemWithRepresentedObject(size))
        dimensionsPopup_->selectItemWithRepresentedObject(QSize());
    showDimension(size);
}

bool HYCreateNewDocumentFromTemplateViewController::isCustomDimension() const {
    return !dimensionsPopup_->selectedObject().toSize().isValid();
}

// The user's own size begins as the one that was chosen before.
void HYCreateNewDocumentFromTemplateViewController::selectTemplateDimension() {
    showDimension(isCustomDimension() ? selectedDimension_ : dimensionsPopup_->selectedObject().toSize());
    saveLastSettings();
}

void HYCreateNewDocumentFromTemplateViewController::showDimension(const QSize& size) {
    selectedDimension_ = size;
    customDimensions_->setVisible(isCustomDimension());
    widthTextField_->setText(QString::number(size.width()));
    heightTextField_->setText(QString::number(size.height()));
    aspectRatioTextField_->setText(
        size.isEmpty() ? QString() : utilities().displayValueForAspectRatio(double(size.width()) / size.height()));
}

void HYCreateNewDocumentFromTemplateViewController::updateCustomDimensionsFromUserInput() {
    const auto width = numberIn(*widthTextField_), height = numberIn(*heightTextField_);
    if (!width || !height || !isCustomDimension()) return;
    const bool isSelected = heightTextField_->hasSelectedText(); // the user has just come to it
    showDimension(possibleSize(*width, *height));
    if (isSelected) heightTextField_->selectAll();
}

void HYCreateNewDocumentFromTemplateViewController::saveLastSettings() const {
    if (isUserTemplate_) return;
    UserDefaults& defaults = UserDefaults::standard();
    defaults.setValue(FPSKey, frameRatePopup_->currentText());
    if (documentSegment_->preferredAspectRatio) return;
    defaults.setValue(WidthKey, selectedDimension_.width());
    defaults.setValue(HeightKey, selectedDimension_.height());
}

void HYCreateNewDocumentFromTemplateViewController::createNewDocument() {
    if (needsDownload()) return;
    updateCustomDimensionsFromUserInput();
    saveLastSettings();
    const auto& package = documentSegment_->package;
    const QString path = package ? package->installedPaths().first() : documentSegment_->fileURL.toLocalFile();
    const QString reportedName =
        path.startsWith(Bundle::main().resourcePath() + '/') ? ShowPackage(path).name() : QStringLiteral("Custom");
    const auto rate = videoDimensionViewModel_->frameRateCMTime(frameRatePopup_->currentText());

    HYDocumentController::sharedDocumentController().newDocumentWithTemplateURL(
        QUrl::fromLocalFile(path),
        [size = selectedDimension_, rate](HYDocument& document) { applyFormat(document, size, rate); },
        [self = refOf(this), reportedName, lacking = documentSegment_->requirement](const Ref<HYDocument>& document,
                                                                                    bool, const Error& error) {
            if (!document && !error) return; // the user has cancelled it
            if (!document) {
                HYDiagnostics::shared().reportErrorWithMessage("Document creation failed with error - " +
                                                               error.localizedDescription() + '.');
                Alert::forError(error).beginSheet(self->view()->window(), [](int, bool) {});
                return;
            }
            document->changes().setStored(std::nullopt); // the user has made it
            HYDiagnostics::shared().reportEventWithName("DocumentCreated", {{"Template", reportedName}});
            if (lacking)
                Queue::main().async([lacking] { Alert::forError(*lacking).beginSheet(nullptr, [](int, bool) {}); });
        });
}

} // namespace vela
