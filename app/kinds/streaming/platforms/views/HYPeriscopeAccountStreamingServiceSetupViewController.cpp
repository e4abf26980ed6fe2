#include "app/base/shell/windows/HYLocaleMenuFactory.h"
#include "app/kinds/streaming/platforms/periscope/HYPeriscopeStreamingService.h"
#include "app/kinds/streaming/platforms/views/PlatformViewController.h"
#include "platform/ui/Menu.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

class HYPeriscopeAccountStreamingServiceSetupViewController : public ViewController {
public:
    explicit HYPeriscopeAccountStreamingServiceSetupViewController(const Ref<HYPeriscopeStreamingService>& service)
        : service_(service) {
        addAction("changeLocale:",
                  [this](const ActionSender& sender) { service_->locale = sender.representedObject.toString(); });
    }

private:
    QWidget* loadView() override {
        Form form(this, Form::Style::Embedded);
        form.bindTo(service_).text("Title:", "title");
        PopUpButton* languages = makeLocalePopUp();
        form.row("Language:", languages).follow("locale", [languages](const QVariant& value) {
            const QString code = value.toString();
            if (!languages->selectItemWithRepresentedObject(code)) languages->setCurrentIndex(code.isEmpty() ? 0 : -1);
        });
        form.check("Tweet the start", "shouldStarBeTweeted");
        form.check("360° video", "is360");
        form.check("Low latency", "isLowLatency");
        form.check("Super hearts", "enableSuperHearts");
        return form.view();
    }

    PopUpButton* makeLocalePopUp() {
        auto* popUp = new PopUpButton;
        popUp->setObjectName("locale");
        popUp->setAction("changeLocale:", this);
        const std::unique_ptr<Menu> menu(HYLocaleMenuFactory::createLocaleMenu());
        for (QAction* action : menu->actions())
            if (const auto* item = dynamic_cast<MenuItem*>(action); item && !item->isSeparator())
                popUp->addItem(item->text(), item->representedObject);
            else
                popUp->addSeparatorItem();
        return popUp;
    }

    const Ref<HYPeriscopeStreamingService> service_;
};

const bool added = addView<HYPeriscopeStreamingService, HYPeriscopeAccountStreamingServiceSetupViewController>();

} // namespace

} // namespace vela
