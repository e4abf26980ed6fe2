#pragma once

#include "app/core/sources/HYSource.h"
#include "app/kinds/capture/cropping/Cropped.h"
#include "app/kinds/capture/web/PageLogins.h"

namespace vela {

class WebPageHost;
class WindowController;

// A web page as a live picture. The page is loaded as soon as there is an address, and photographed only while the
// source is active. Compositions can click into it.
class HYWebBrowserSource : public Cropped<HYSource> {
public:
    using Cropped::Cropped;
    static const Fields fields;
    static constexpr QSize initialBrowserSize{800, 800};

    // Where the page starts. Setting it loads it, unless the page is there already. A login in it goes to `logins`.
    Property<QString> websiteURL{this, "websiteURL", "", &HYWebBrowserSource::admitAddress};
    // Where browsing has led while somebody followed it; reloading prefers it.
    Property<QString> currentURL{this, "currentURL"};
    // Of the page, and of its frames before cropping. One with a side of 0 is passed over.
    Property<QSize> originalWebViewSize{this, "originalWebViewSize", initialBrowserSize,
                                        &HYWebBrowserSource::admitSize};
    Property<bool> isWebsiteWindowResizable{this, "isWebsiteWindowResizable", true};
    Property<bool> isWebsiteCroppingEnabled{this, "isWebsiteCroppingEnabled"};
    Property<bool> isWebsiteMouseRenderingEnabled{this, "isWebsiteMouseRenderingEnabled", true};
    Property<bool> isWebsiteBackgroundTransparent{this, "isWebsiteBackgroundTransparent"};

    // Whether the address, which came with a show, leads to this machine and waits for the user's leave.
    Property<bool> isHeldBack{this, "isHeldBack"};
    void allowAddress();

    const Ref<WebPageHost>& pageHost() const { return pageHost_; }
    PageLogins& logins() { return logins_; }
    // A page that still has the initial size takes that of the show.
    void updateWithDocument();
    // While the token lives, `currentURL` goes along with the page.
    [[nodiscard]] Token followBrowsing();
    // Makes the address of the page that is there, or is about to be loaded, the start address.
    void startWith(const QString& address);

    // Makes the browser window. The views set this.
    static inline Ref<WindowController> (*windowController)(const Ref<HYWebBrowserSource>&) = nullptr;
    // Main thread. False where no window can be shown.
    bool openWebsitePanel();
    void closeWebsitePanel();

    HYSourceCategory category() const override { return HYSourceCategory::DesktopCapture; }
    HYVideoSourceType type() const override { return HYVideoSourceType::Live; }
    MediaTime expectedFrameRate() const override { return {1, 30}; }
    QString summaryLine() const override;
    QString sortKeyLevel1() const override { return QStringLiteral("D"); }
    QString sortKeyLevel2() const override { return QString::number(sourceNumber()); }

    Result<void> setupWithProperties(const QVariantMap& properties) override;
    QVariantMap dictionaryRepresentation() const override;
    QMap<QString, QString> undoablePropertiesAndActionNames() const override;
    void addSourceSpecificAPIData(QVariantMap& attributes) const override;
    void updateWithAPIData(const QVariantMap& attributes) override;
    QStringList availableActions() const override;
    Result<void> performAction(const QString& action) override;
    void processMetaData(const QVariantMap& metaData) override;
    void cleanup() override;

protected:
    void setup() override;
    void didDeactivate() override;

private:
    QSize admitSize(QSize size);
    QString admitAddress(QString address) { return logins_.takeFrom(address); }

    PageLogins logins_;
    Ref<WebPageHost> pageHost_;
    Ref<WindowController> browserWindow_;
    Token addressToken_, allowanceToken_;
};

} // namespace vela
