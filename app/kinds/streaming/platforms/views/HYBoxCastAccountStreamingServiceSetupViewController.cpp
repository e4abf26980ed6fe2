#include "app/base/uikit/controls/kit/WarningRow.h"
#include "app/kinds/streaming/platforms/boxcast/HYBoxCastStreamingService.h"
#include "app/kinds/streaming/platforms/views/PlatformViewController.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

class HYBoxCastAccountStreamingServiceSetupViewController : public PlatformViewController {
public:
    explicit HYBoxCastAccountStreamingServiceSetupViewController(const Ref<HYBoxCastStreamingService>& service)
        : service_(service) {}

private:
    QWidget* loadView() override {
        Form form(this, Form::Style::Embedded);
        FormRow& row = addPopUp(form.bindTo(service_), "Broadcast:", [this] { reload(); });
        row.follow("selectedBroadcast", [this](const QVariant&) { updateMenu(); });
        auto* warning = new WarningRow;
        warningRow_ = &form.wide(warning);
        warning->setMessage(WarningRow::Kind::Warning, "BoxCast takes video of up to 1920 × 1080 pixels.",
                            "Choose a smaller size in the stream settings.");
        for (const QString key : {"videoSizeWidth", "videoSizeHeight"})
            row.follow("streamAdvancedSettings.videoDataSettings." + key,
                       [this](const QVariant&) { showStreamingVideoSizeWarning(); });
        return form.view();
    }

    void viewDidLoad() override {
        updateMenu();
        reload();
    }

    void showStreamingVideoSizeWarning() {
        const auto video = service_->streamAdvancedSettings->videoDataSettings();
        warningRow_->setVisible(video->videoSizeWidth() > 1920 || video->videoSizeHeight() > 1080);
    }

    void reload() {
        service_->reloadBroadcastData([weak = weakOf(this)](bool, const Error&) {
            if (const auto self = weak.lock()) self->updateMenu();
        });
    }

    void updateMenu() override {
        popUp_->clear();
        for (const auto& channel : service_->channels()) {
            if (popUp_->count() > 0) popUp_->addSeparatorItem();
            addHeading(channel->name);
            for (const auto& broadcast : channel->broadcasts()) addChoice(broadcast->name, broadcast, true);
        }
        QList<Ref<NMBoxCastBroadcast>> others = service_->broadcasts;
        for (const auto& listed : service_->channelBroadcasts())
            others.removeIf([&](const auto& other) { return other->id == listed->id; });
        if (popUp_->count() > 0 && !others.isEmpty()) popUp_->addSeparatorItem();
        for (const auto& broadcast : std::as_const(others)) addChoice(broadcast->name, broadcast, true);

        showChoiceOrFirst(service_->selectedBroadcast());
    }

    void choose(const Ref<Object>& choice) override {
        service_->selectedBroadcast = std::static_pointer_cast<NMBoxCastBroadcast>(choice);
    }

    const Ref<HYBoxCastStreamingService> service_;
    QWidget* warningRow_ = nullptr;
};

const bool added = addView<HYBoxCastStreamingService, HYBoxCastAccountStreamingServiceSetupViewController>();

} // namespace

} // namespace vela
