#pragma once

#include "platform/ui/ViewController.h"

namespace vela {

class HYWebBrowserSource;
class PopUpButton;
class TextField;

// Sets the size of a web source's page, from presets or by hand, and clears what sites have stored.
class HYWebBrowserWindowSettingsViewController : public ViewController {
public:
    // Sizes have to fit the screen of that window.
    HYWebBrowserWindowSettingsViewController(const Ref<HYWebBrowserSource>& source, QWidget* browserWindow);

protected:
    void setup() override;
    QWidget* loadView() override;
    void viewDidLoad() override;

private:
    TextField* makeSideField(const QString& name);
    void loadWebsiteWindowVideoSizesWithSelection();
    void updateWebsiteSizeFrom(const QVariantMap& preset);
    void updateWebsiteSizeWith(QSize size, bool isCustom);
    void documentSizeDidChange();
    void clearCache();

    const Ref<HYWebBrowserSource> source_;
    const QPointer<QWidget> browserWindow_;
    PopUpButton* sizePopUp_ = nullptr;
    TextField *widthField_ = nullptr, *heightField_ = nullptr;
    Token sizeToken_;
};

} // namespace vela
