#include "app/kinds/streaming/platforms/twitch/HYTwitchStreamingService.h"
#include "app/kinds/streaming/platforms/views/PlatformViewController.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

class HYTwitchAccountStreamingServiceSetupViewController : public PlatformViewController {
public:
    explicit HYTwitchAccountStreamingServiceSetupViewController(const Ref<HYTwitchStreamingService>& service)
        : service_(service) {}

private:
    QWidget* loadView() override {
        Form form(this, Form::Style::Embedded);
        const auto update = [this](const QVariant&) { updateMenu(); };
        addPopUp(form.bindTo(service_), "Server:", [this] { service_->reloadServers(); })
            .follow("ingestServers", update)
            .follow("selectedServer", update);
        form.text("Title:", "channelTitle", "As it is at Twitch");
        return form.view();
    }

    void updateMenu() override {
        QList<Ref<HYTwitchIngestServer>> servers = service_->ingestServers;
        std::ranges::stable_sort(servers, {}, [](const auto& server) { return server->name; });
        popUp_->clear();
        for (const auto& server : std::as_const(servers)) addChoice(server->name, server);
        if (!showChoice(service_->selectedServer())) popUp_->setCurrentIndex(-1);
    }

    void choose(const Ref<Object>& choice) override {
        service_->selectedServer = std::static_pointer_cast<HYTwitchIngestServer>(choice);
    }

    const Ref<HYTwitchStreamingService> service_;
};

const bool added = addView<HYTwitchStreamingService, HYTwitchAccountStreamingServiceSetupViewController>();

} // namespace

} // namespace vela
