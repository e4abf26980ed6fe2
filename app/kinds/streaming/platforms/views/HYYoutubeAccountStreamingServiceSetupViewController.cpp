#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/kinds/streaming/platforms/views/PlatformViewController.h"
#include "app/kinds/streaming/platforms/youtube/HYYouTubeStreamingService.h"
#include "app/window/outputlist/OutputStatusViewController.h"
#include "libs/accounts/NMAccount.h"
#include "libs/accounts/NMAccountConstants.h"
#include "libs/networking/NMOnlineDefaults.h"
#include "libs/social/SocialReading.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

using Service = Ref<HYYouTubeStreamingService>;

// Where the user plans broadcasts, and lets them begin.
QUrl dashboardOf(const HYYouTubeStreamingService& service) {
    return QUrl(
        NMAccountConstants::YouTube::newDashboardURL(service.account ? service.account->identifier() : QString()));
}

// Whether the user is asked after the stream if the broadcast is over. In the settings, and in the status of the
// output.
class HYYoutubeAccountStreamingServiceDetailsViewController : public ViewController {
public:
    explicit HYYoutubeAccountStreamingServiceDetailsViewController(const Service& service) : service_(service) {
        addAction("openDashboard:", [this](auto&) { openURL(dashboardOf(*service_)); });
    }

private:
    QWidget* loadView() override {
        Form form(this, Form::Style::Embedded);
        form.bindTo(service_).check("Ask to end the broadcast after the show", "preferredBroadcastEndEventWithShowEnd");
        form.button("Open Dashboard", "openDashboard:");
        return form.view();
    }

    const Service service_;
};

QString madeForKidsStatus(const HYYouTubeLiveBroadcast& broadcast) {
    if (!broadcast.isMadeForKids) return QStringLiteral("Unable to determine status of \"made for Kids\"");
    return (broadcast.title.isNull() ? "The selected broadcast" : broadcast.title) + " is marked as " +
           (*broadcast.isMadeForKids ? "\"made for kids\"" : "\"not made for kids\"");
}

// With its start where others have the same title, as those of each week.
QString titleAmong(const QList<Ref<HYYouTubeLiveBroadcast>>& all, const HYYouTubeLiveBroadcast& broadcast) {
    const auto hasSameTitle = [&](const auto& each) { return each->title == broadcast.title; };
    const QDateTime start = isoDateOf(broadcast.scheduledStartTime);
    if (std::ranges::count_if(all, hasSameTitle) < 2 || !start.isValid()) return broadcast.title;
    return broadcast.title + " (" + shownDate(start) + ')';
}

class HYYoutubeAccountStreamingServiceSetupViewController : public PlatformViewController {
public:
    explicit HYYoutubeAccountStreamingServiceSetupViewController(const Service& service) : service_(service) {
        addAction("openMoreInfo:", [](auto&) {
            NMOnlineDefaults::sharedOnlineDefaults().openURLForKey("YouTubeMadeForKidsSupportURL");
        });
    }

private:
    QWidget* loadView() override {
        Form form(this, Form::Style::Embedded);
        FormRow& row = addPopUp(form.bindTo(service_), "Broadcast:", [this] { service_->loadBroadcasts(true); });
        madeForKids_ = wrappingLabel();
        madeForKids_->setObjectName("madeForKids");
        madeForKids_->setTextFormat(Qt::PlainText);
        madeForKidsRow_ = &form.row("", madeForKids_).addButton("More Info", "openMoreInfo:");
        waitsForDashboardRow_ = &form.row("", wrappingLabel("YouTube keeps this broadcast off air until you press “Go "
                                                            "live” in its dashboard. To have it begin with your "
                                                            "stream, switch on “Enable auto-start” there."));
        endsWithStreamRow_ =
            &form.row("", wrappingLabel("YouTube ends this broadcast about a minute after your stream has stopped. To "
                                        "keep it open, switch off “Enable auto-stop” in its dashboard."));
        form.check("Receive comments", "receiveComments")
            .toolTip("What viewers write to the broadcast appears in the Comments window.");
        form.child(viewFor(service_, StatusRole));
        const auto update = [this](const QVariant&) { updateMenu(); };
        row.follow("broadcasts", update).follow("selectedBroadcast", update);
        return form.view();
    }

    void updateMenu() override {
        popUp_->clear();
        const auto broadcasts = service_->broadcasts();
        for (const auto& broadcast : broadcasts) {
            const bool isLive = broadcast->status() == u"live";
            addChoice(titleAmong(broadcasts, *broadcast) + (isLive ? " (live)" : ""), broadcast);
            if (isLive) popUp_->setItemData(popUp_->count() - 1, textColor(Tone::Error), Qt::ForegroundRole);
        }
        const auto selected = service_->selectedBroadcast();
        if (!showChoice(selected)) addMissingChoice("Please select");
        addLastMenuItem("Create New Broadcast…", dashboardOf(*service_));
        madeForKidsRow_->setVisible(bool(selected));
        waitsForDashboardRow_->setVisible(selected && selected->waitsForDashboard);
        endsWithStreamRow_->setVisible(selected && selected->endsWithStream);
        if (selected) madeForKids_->setText(madeForKidsStatus(*selected));
    }

    void choose(const Ref<Object>& choice) override {
        service_->selectedBroadcast = std::static_pointer_cast<HYYouTubeLiveBroadcast>(choice);
    }

    const Service service_;
    QLabel* madeForKids_ = nullptr;
    QWidget *madeForKidsRow_ = nullptr, *waitsForDashboardRow_ = nullptr, *endsWithStreamRow_ = nullptr;
};

const bool added =
    addView<HYYouTubeStreamingService, HYYoutubeAccountStreamingServiceSetupViewController>() &&
    addView<HYYouTubeStreamingService, HYYoutubeAccountStreamingServiceDetailsViewController>(StatusRole);

} // namespace

} // namespace vela
