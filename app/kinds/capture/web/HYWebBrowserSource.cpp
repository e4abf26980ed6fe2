#include "app/kinds/capture/web/HYWebBrowserSource.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/uikit/controls/fields/HYObfuscatingTextField.h"
#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/show/Show.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/templates/UnavailableTemplates.h"
#include "app/kinds/capture/web/PageClick.h"
#include "app/kinds/capture/web/WebPageHost.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/UndoManager.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Alert.h"
#include "platform/ui/WindowController.h"
#include "platform/ui/windows/Stacking.h"
#include "platform/web/WebEngine.h"

namespace vela {

namespace {

const QString openAction = QStringLiteral("openwebbrowser"), loginsKey = QStringLiteral("sealedLogins");

Field cropField(const QString& edge) {
    return {.key = "crop" + edge,
            .apiKey = "crop-" + edge.toLower(),
            .name = "Crop " + edge,
            .description = "Pixels to crop from the " + edge.toLower() + " edge of the rendered web page.",
            .min = 0,
            .unit = "px",
            .undoName = "UndoActionWebsiteSourceCrop" + edge};
}

const bool added = addSourceKind<HYWebBrowserSource>(
    "HYWebBrowserSource", "com.nemba.velaCast.sources.webBrowserSource",
    SourceTemplateRecord{.className = "HYWebBrowserSourceTemplate",
                         .name = "Web Browser Capture",
                         .categoryKey = "Screen Source",
                         .order = 30,
                         .iconType = HYImageWebsiteType,
                         .helpText = "Lets you capture a certain website.",
                         .otherWords = "internet page url html overlay scoreboard countdown clock timer ticker weather",
                         .helpTopic = "HYHTSourcesWebsite",
                         .isEnabled = WebEngine::isInstalled});

const bool explained = addUnavailableReason(
    "HYWebBrowserSourceTemplate", [] { return WebEngine::isInstalled() ? "" : "Qt WebEngine is not installed"; });

} // namespace

const Fields HYWebBrowserSource::fields{
    cropField("Left"),
    cropField("Right"),
    cropField("Top"),
    cropField("Bottom"),
    {.key = "websiteURL",
     .apiKey = "website-url",
     .name = "Website URL",
     .description = "URL of the website to render.",
     .undoName = "UndoActionWebsiteURL"},
    {.key = "isWebsiteWindowResizable", .undoName = "UndoActionWebsiteSourceWindowResizeToggle"},
    {.key = "isWebsiteCroppingEnabled", .undoName = "UndoActionWebsiteSourceWebsiteCroppingToggle"},
    {.key = "isWebsiteMouseRenderingEnabled", .undoName = "UndoActionWebsiteSourceWebsiteMouseToggle"},
    {.key = "isWebsiteBackgroundTransparent", .undoName = "UndoActionWebsiteSourceWebsiteBackgroundToggle"}};

void HYWebBrowserSource::setup() {
    Cropped::setup();
    nameFallback = QStringLiteral("Web Browser");
    setIcons(HYImageWebsiteType);
    updateWithDocument();
    pageHost_ = make<WebPageHost>(refOf(this));
    addressToken_ = websiteURL.observe(this, [this](const QString& address) {
        WebPageHost::reachOf(address).wasEntered(show());
        isHeldBack = WebPageHost::reachOf(address).isHeldBack(show());
        if (address == currentURL()) return;
        currentURL = QString();
        pageHost_->reloadURL();
    });
    allowanceToken_ = Reach::observe(this, [this](const QList<Reach>& allowed) {
        if (!allowed.contains(WebPageHost::reachOf(websiteURL))) return;
        isHeldBack = false;
        pageHost_->reloadURL();
    });
}

void HYWebBrowserSource::allowAddress() {
    Reach::allow({WebPageHost::reachOf(websiteURL)});
}

void HYWebBrowserSource::cleanup() {
    allowanceToken_ = {};
    Cropped::cleanup();
    dispatch_async_to_main_if_needed([self = refOf(this)] {
        self->closeWebsitePanel();
        self->pageHost_->cleanUp();
    });
}

void HYWebBrowserSource::didDeactivate() {
    Cropped::didDeactivate();
    setVideoFrameAndApplyFilter(nullptr);
    scheduleVideoFrame(nullptr); // or it would come back on air with an old picture
}

QSize HYWebBrowserSource::admitSize(QSize size) {
    const auto& limits = HYMovieUtilities::sharedUtilities();
    return size.isEmpty() ? originalWebViewSize() : size.boundedTo({limits.maxWidth, limits.maxHeight});
}

void HYWebBrowserSource::updateWithDocument() {
    const auto owner = show();
    if (!owner || originalWebViewSize() != initialBrowserSize) return;
    SourceUndoDisabled undoDisabled(*this);
    originalWebViewSize = owner->videoSize();
}

QString HYWebBrowserSource::summaryLine() const {
    return UserDefaults::standard().boolValue(HYObfuscateSensitiveData) ? QString("") : websiteURL();
}

// ---- Browsing

Token HYWebBrowserSource::followBrowsing() {
    return pageHost_->address.observe(this, [this](const QString& address) {
        if (address.isEmpty()) return;
        WebPageHost::reachOf(address).wasEntered(show()); // the page may go there, and somebody has led it
        currentURL = address;
    });
}

void HYWebBrowserSource::startWith(const QString& address) {
    currentURL = address;
    websiteURL = address.isNull() ? QString("") : address;
}

bool HYWebBrowserSource::openWebsitePanel() {
    if (!windowController || !hasDisplay() || isCleanedUp() || !pageHost_->page()) return false;
    if (!browserWindow_) browserWindow_ = windowController(refOf(this));
    const QuietOpening leavesKeyboard(ChangesFromElsewhere::areHere()); // a phone or a script may have asked for it
    browserWindow_->showWindow();
    return true;
}

void HYWebBrowserSource::closeWebsitePanel() {
    if (const auto window = std::exchange(browserWindow_, nullptr)) window->close();
}

// ---- Saving, undo, remote control

Result<void> HYWebBrowserSource::setupWithProperties(const QVariantMap& properties) {
    QVariantMap complete{{"websiteURL", ""}};
    for (const Field& field : fields)
        if (field.key.startsWith("is")) complete.insert(field.key, false);
    complete.insert(properties);
    if (const auto sealed = stringValue(properties.value(loginsKey))) logins_.open(*sealed);
    WebPageHost::reachOf(complete.value("websiteURL").toString()).wasRead(show());
    if (auto result = Cropped::setupWithProperties(complete); !result) return result;
    const auto side = [&](const char* key) {
        const double stored = doubleValue(properties.value(key)).value_or(0);
        return stored >= 1 ? int(std::min(stored, 1e6)) : 0;
    };
    originalWebViewSize = QSize(side("width"), side("height"));
    return {};
}

QVariantMap HYWebBrowserSource::dictionaryRepresentation() const {
    WebPageHost::reachOf(websiteURL).wasStored(show());
    QVariantMap dictionary = Cropped::dictionaryRepresentation();
    dictionary.insert("width", double(originalWebViewSize().width()));
    dictionary.insert("height", double(originalWebViewSize().height()));
    if (const QString sealed = logins_.seal(); !sealed.isEmpty()) dictionary.insert(loginsKey, sealed);
    return dictionary;
}

QMap<QString, QString> HYWebBrowserSource::undoablePropertiesAndActionNames() const {
    auto names = Cropped::undoablePropertiesAndActionNames();
    names.insert("originalWebViewSize", "UndoActionWebsiteSourceWebsiteWindowSize");
    return names;
}

void HYWebBrowserSource::addSourceSpecificAPIData(QVariantMap& attributes) const {
    Cropped::addSourceSpecificAPIData(attributes);
    if (websiteURL().isEmpty()) attributes.remove("website-url");
}

// Whoever sets an edge wants to see it cut off, whatever the browser window's switch says. The address that it has
// already is loaded too: that is how a script refreshes the page.
void HYWebBrowserSource::updateWithAPIData(const QVariantMap& attributes) {
    const CropEdges before = cropEdges();
    Cropped::updateWithAPIData(attributes);
    if (cropEdges() != before && cropEdges() != CropEdges()) isWebsiteCroppingEnabled = true;
    if (attributes.value("website-url").typeId() != QMetaType::QString) return;
    currentURL = QString();
    pageHost_->reloadURL();
}

QStringList HYWebBrowserSource::availableActions() const {
    return {openAction};
}

Result<void> HYWebBrowserSource::performAction(const QString& action) {
    if (action != openAction) return Cropped::performAction(action);
    if (openWebsitePanel()) return {};
    return Error::describing("com.nemba.velaCast", 1, "The browser window can't be shown.");
}

void HYWebBrowserSource::processMetaData(const QVariantMap& metaData) {
    Cropped::processMetaData(metaData);
    if (const auto click = PageClick::from(metaData.value("mouseEvent").toMap()))
        Queue::main().async([host = pageHost_, click] { host->postMouseEvent(*click); });
}

} // namespace vela
