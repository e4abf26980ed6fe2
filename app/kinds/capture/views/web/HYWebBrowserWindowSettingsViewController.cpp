#include "app/kinds/capture/views/web/HYWebBrowserWindowSettingsViewController.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/core/show/Show.h"
#include "app/kinds/capture/web/HYWebBrowserSource.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Alert.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/TextField.h"
#include "platform/web/WebEngine.h"

namespace vela {

namespace {

constexpr int firstTag = 10, leastWidth = 200;

QSize sizeOf(const QVariantMap& preset) {
    return {preset.value("width").toInt(), preset.value("height").toInt()};
}

QVariantMap withSize(QVariantMap preset, QSize size) {
    preset.insert({{"width", size.width()}, {"height", size.height()}});
    return preset;
}

} // namespace

HYWebBrowserWindowSettingsViewController::HYWebBrowserWindowSettingsViewController(
    const Ref<HYWebBrowserSource>& source, QWidget* browserWindow)
    : source_(source), browserWindow_(browserWindow) {}

void HYWebBrowserWindowSettingsViewController::setup() {
    ViewController::setup();
    representedObject = source_;
    addAction("updateWebsiteSizeFrom:",
              [this](const ActionSender& sender) { updateWebsiteSizeFrom(sender.representedObject.toMap()); });
    addAction("clearCacheButtonTapped:", [this](const ActionSender&) { clearCache(); });
}

TextField* HYWebBrowserWindowSettingsViewController::makeSideField(const QString& name) {
    auto* field = new TextField;
    field->setObjectName(name);
    field->setFormatter(std::make_shared<NumberFormatter>("#,##0"));
    field->setFixedWidth(FormRow::numberWidth);
    field->setAlignment(Qt::AlignRight);
    QObject::connect(field, &TextField::valueCommitted, [this] {
        const QSize size(widthField_->objectValue().toInt(), heightField_->objectValue().toInt());
        if (!size.isEmpty()) updateWebsiteSizeWith(size.expandedTo({leastWidth, 1}), true);
    });
    return field;
}

QWidget* HYWebBrowserWindowSettingsViewController::loadView() {
    sizePopUp_ = new PopUpButton;
    sizePopUp_->setAction("updateWebsiteSizeFrom:", this);
    widthField_ = makeSideField("websiteWidthTextField");
    heightField_ = makeSideField("websiteHeightTextField");
    Form form(this);
    form.row("Size:", sizePopUp_);
    form.row("", widthField_).addUnit("×").add(heightField_).addUnit("px");
    form.check("Window can be resized", "isWebsiteWindowResizable");
    form.gap();
    form.button("Clear Browser Cache", "clearCacheButtonTapped:").note("Signs all web sources out, and reloads them.");
    return form.view();
}

void HYWebBrowserWindowSettingsViewController::viewDidLoad() {
    sizeToken_ = NotificationCenter::shared().observe(
        this, HYDocumentVideoSizeDidChangeNotification, source_->show().get(),
        [this](Notification&) { Queue::main().async([self = refOf(this)] { self->documentSizeDidChange(); }); });
    loadWebsiteWindowVideoSizesWithSelection();
    updateWebsiteSizeFrom(sizePopUp_->selectedObject().toMap());
}

void HYWebBrowserWindowSettingsViewController::loadWebsiteWindowVideoSizesWithSelection() {
    const auto show = source_->show();
    const QSize documentSize = show ? show->videoSize() : QSize(0, 0), pageSize = source_->originalWebViewSize;
    const QString name = QStringLiteral("Document size (%1x%2)").arg(documentSize.width()).arg(documentSize.height());
    QVariantList presets = HYMovieUtilities::sharedUtilities().videoDimensions;
    presets.prepend(withSize({{"name", name}, {"separatorFollows", true}}, documentSize));
    presets.last() = withSize(presets.last().toMap(), pageSize); // the custom one, so that one always matches

    sizePopUp_->clear();
    int tag = firstTag;
    std::optional<int> matching;
    for (const QVariant& entry : presets) {
        const QVariantMap preset = entry.toMap();
        if (!matching && sizeOf(preset) == pageSize) matching = tag;
        sizePopUp_->addItem(preset.value("name").toString(), preset, tag++);
        if (preset.value("separatorFollows").toBool()) sizePopUp_->addSeparatorItem();
    }
    sizePopUp_->selectItemWithTag(*matching);
}

void HYWebBrowserWindowSettingsViewController::updateWebsiteSizeFrom(const QVariantMap& preset) {
    updateWebsiteSizeWith(sizeOf(preset), preset.value("editable").toBool());
}

void HYWebBrowserWindowSettingsViewController::updateWebsiteSizeWith(QSize size, bool isCustom) {
    for (const auto& [field, side] : {std::pair(widthField_, size.width()), {heightField_, size.height()}}) {
        field->setObjectValue(side);
        field->setEnabled(isCustom);
    }
    source_->originalWebViewSize = size;
}

void HYWebBrowserWindowSettingsViewController::documentSizeDidChange() {
    const bool followsShow = sizePopUp_->selectedTag() == firstTag;
    loadWebsiteWindowVideoSizesWithSelection();
    if (followsShow) sizePopUp_->selectItemWithTag(firstTag);
    updateWebsiteSizeFrom(sizePopUp_->selectedObject().toMap());
}

void HYWebBrowserWindowSettingsViewController::clearCache() {
    if (!WebEngine::shared()) return;
    PageLogins::forgetAll();
    WebEngine::shared()->removeAllSiteData();
    Alert alert("Success", "Browser cache cleared successfully.");
    alert.style = Alert::Informational;
    alert.beginSheet(browserWindow_, [](int, bool) {});
}

} // namespace vela
