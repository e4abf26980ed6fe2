#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/social/source/services/HYSocialSourceServiceYouTube.h"
#include "app/kinds/social/source/views/HYSocialSourceServiceSettingsViewController.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/Views.h"

#include <QLabel>

namespace vela {

// A kind of content, and one of the account's chats, broadcasts or channels. A choice counts at once, and nothing is
// followed without one: what is written there may go on air.
class HYSocialSourceServiceSettingsYouTubeViewController : public HYSocialSourceServiceSettingsViewController {
    using Service = HYSocialSourceServiceYouTube;

public:
    explicit HYSocialSourceServiceSettingsYouTubeViewController(Ref<Service> service) : service_(std::move(service)) {
        addAction("contentTypeWasSelected:", [this](const ActionSender&) {
            const auto running = service_->ownConfiguration();
            if (running && running->type != contentType()) propagate(nullptr);
            loadTargets();
        });
        addAction("reloadTargets:", [this](const ActionSender&) { loadTargets(); });
        addAction("targetWasSelected:", [this](const ActionSender&) { targetWasSelected(); });
    }

private:
    QWidget* loadView() override {
        Form form(this, Form::Style::Embedded);
        form.bindTo(refOf(this));
        contentTypePopUp_ = addPopUp(form, "contentTypeWasSelected:");
        using enum Service::ContentType;
        for (const auto type : {liveChat, liveBroadcastStatistics, channelStatistics})
            contentTypePopUp_->addItem(Service::titleOf(type));
        targetPopUp_ = addTargetRows(form, "targetWasSelected:");
        addStatusRow(form.bindTo(service_)).follow("targetStatus", [weak = weakOf(this)](const QVariant&) {
            if (const auto self = weak.lock())
                self->showStatus(self->service_->statusImage(), self->service_->statusText());
        });
        return form.view();
    }

    void viewDidLoad() override {
        const auto running = service_->ownConfiguration();
        if (running) contentTypePopUp_->setCurrentIndex(int(running->type));
        loadTargets();
    }

    Service::ContentType contentType() const { return Service::ContentType(contentTypePopUp_->currentIndex()); }

    void loadTargets() {
        const Service::ContentType type = contentType();
        targetLabel_->setText(std::array{"Live Chats", "Live Broadcasts", "Channels"}.at(int(type)));
        populateTargetMenu({}, "Loading...");
        isLoadingTargets = true;
        service_->targets(type, [=, weak = weakOf(this)](const Service::Targets& targets) {
            if (!targets) return;
            Queue::main().async([=] {
                if (const auto self = weak.lock(); self && self->isViewLoaded() && self->contentType() == type)
                    self->takeTargets(*targets);
            });
        });
    }

    void takeTargets(const QList<Service::Resource>& targets) {
        populateTargetMenu(targets, "None");
        isLoadingTargets = false;
        const auto running = service_->ownConfiguration();
        const qsizetype place = running && running->type == contentType() ? targets.indexOf(running->resource) : -1;
        if (place >= 0)
            targetPopUp_->setCurrentIndex(int(place));
        else if (!targets.isEmpty())
            targetPopUp_->addEmptyItem(true, "Please select");
    }

    void populateTargetMenu(const QList<Service::Resource>& targets, const QString& whenEmpty) {
        targets_ = targets;
        targetPopUp_->clear();
        for (const auto& target : targets) targetPopUp_->addItem(target.title);
        if (!targets.isEmpty()) return;
        targetPopUp_->addItem(whenEmpty);
        targetPopUp_->setItemEnabled(0, false);
    }

    void targetWasSelected() {
        const int place = targetPopUp_->currentIndex(); // that for no choice comes last
        if (place < targets_.size())
            propagate(std::make_shared<Service::Configuration>(contentType(), targets_[place]));
    }

    const Ref<Service> service_;
    PopUpButton *contentTypePopUp_ = nullptr, *targetPopUp_ = nullptr;
    QList<Service::Resource> targets_; // as they stand in the menu
};

static const bool added = addView<HYSocialSourceServiceYouTube, HYSocialSourceServiceSettingsYouTubeViewController>();

} // namespace vela
