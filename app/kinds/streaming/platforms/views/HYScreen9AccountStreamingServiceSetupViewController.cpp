#include "app/kinds/streaming/platforms/screen9/HYScreen9StreamingService.h"
#include "app/kinds/streaming/platforms/views/PlatformViewController.h"
#include "libs/accounts/NMAccountConstants.h"
#include "platform/object/NotificationCenter.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

class HYScreen9AccountStreamingServiceSetupViewController : public PlatformViewController {
public:
    explicit HYScreen9AccountStreamingServiceSetupViewController(const Ref<HYScreen9StreamingService>& service)
        : service_(service) {}

private:
    QWidget* loadView() override {
        Form form(this, Form::Style::Embedded);
        addPopUp(form.bindTo(service_), "Channel:", [this] {
            reloadBroadcastServiceData();
        }).follow("selectedLiveChannel", [this](const QVariant&) { updateMenu(); });
        return form.view();
    }

    void viewDidLoad() override {
        accountChanges_ = NotificationCenter::shared().observe(
            this, traitsOf(NMWebServiceProvider::screen9).accountDidChangeNotificationString, nullptr,
            [this](Notification&) { reloadBroadcastServiceData(); }, Queue::main());
        updateMenu();
        reloadBroadcastServiceData();
    }

    void reloadBroadcastServiceData() {
        service_->reloadBroadcastData([weak = weakOf(this)](bool, const Error&) {
            if (const auto self = weak.lock()) self->updateMenu();
        });
    }

    void updateMenu() override {
        popUp_->clear();
        for (const auto& channel : service_->liveChannels()) {
            if (channel->events.isEmpty()) continue;
            const QString start = channel->events.first().startDate.toUTC().toString(u"yyyy-MM-dd HH:mm:ss");
            addChoice(start + " +0000 (" + channel->name + ')', channel);
        }
        if (const QUrl console(NMAccountConstants::Screen9::dashboardUrl()); !console.isEmpty()) // the user's to name
            addLastMenuItem(service_->name() + " Console...", console);
        showChoiceOrFirst(service_->selectedLiveChannel());
    }

    void choose(const Ref<Object>& choice) override {
        service_->selectedLiveChannel = std::static_pointer_cast<NMScreen9LiveChannel>(choice);
    }

    const Ref<HYScreen9StreamingService> service_;
    Token accountChanges_;
};

const bool added = addView<HYScreen9StreamingService, HYScreen9AccountStreamingServiceSetupViewController>();

} // namespace

} // namespace vela
