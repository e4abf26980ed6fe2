#include "app/accounts/AccountsHost.h"
#include "app/base/shell/help/HYHelpManager.h"
#include "app/kinds/streaming/platforms/facebook/HYFacebookStreamingService.h"
#include "app/kinds/streaming/platforms/views/PlatformViewController.h"
#include "libs/accounts/kinds/NMFacebookAccount.h"
#include "libs/networking/SupportAdvice.h"
#include "libs/social/SocialReading.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Views.h"

#include <QLineEdit>
#include <QStyleOptionComboBox>

namespace vela {

namespace {

using Service = Ref<HYFacebookStreamingService>;
using Destination = HYFacebookStreamingService::Destination;

// Closed, it names the destination's profile or page as well.
class DestinationPopUp : public PopUpButton {
    void initStyleOption(QStyleOptionComboBox* option) const override {
        PopUpButton::initStyleOption(option);
        if (const auto destination =
                std::dynamic_pointer_cast<HYFacebookStreamDestination>(selectedObject().value<Ref<Object>>()))
            option->currentText = destination->compoundDescription();
    }
};

void showPermissionAlert(const QString& groupName) {
    Alert alert(
        "The Facebook streaming service has encountered an error while checking if velaCast has access for the "
        "selected group.",
        QStringLiteral("The group \"%1\" has not added velaCast to the list of apps which have access to it. \n\n"
                       "In order to stream to the selected group, add velaCast to the list of apps with access. "
                       "Click \"Read more..\" and follow the steps to resolve the issue.")
                .arg(groupName) +
            supportAdvice(" \n\nIf the problem persists, contact %1"),
        {"OK", "Read more..."});
    alert.style = Alert::Informational;
    alert.beginSheet(nullptr, [](int response, bool) {
        if (response == Alert::SecondButton)
            HYHelpManager::sharedManager().openOnlineHelpForTopic("HYHTFacebookSettingsGroups");
    });
}

void checkPermissions(const Service& service, const Destination& group) {
    const auto account = std::dynamic_pointer_cast<NMFacebookAccount>(service->account);
    const auto login = account ? account->facebookLoginAccount() : std::nullopt;
    if (!login) return;
    const auto handler = [service, group](const Result<QVariantMap>& answer) {
        if (!answer || !answer->contains("data")) return service->report(answer.error());
        if (!answer->value("data").toList().isEmpty())
            return service->log("The facebook group has all required permisions for streaming.");
        group->arePermissionsGranted = false;
        service->log("The facebook group has not added velaCast to it's allowed apps. Streaming will not be possible.");
        showPermissionAlert(group->name);
    };
    const auto& host = AccountsHost::shared();
    login->request(host->facebookAppClientId() + "/app_installed_groups?group_id=" + percentEncoded(group->identifier),
                   {{"group_id", group->identifier}}, service->whenAnswered(handler), "GET",
                   host->facebookAppAccessToken());
}

class HYFacebookAccountStreamingServiceSetupViewController : public PlatformViewController {
public:
    explicit HYFacebookAccountStreamingServiceSetupViewController(const Service& service) : service_(service) {}

private:
    QWidget* loadView() override {
        Form form(this, Form::Style::Embedded);
        FormRow& row = addPopUp(
            form.bindTo(service_), "Destination:", [this] { service_->reloadStreamDestinations(); },
            new DestinationPopUp);
        titleField_ = form.text("Title:", "videoTitle").control<QLineEdit>();
        descriptionField_ = form.text("Description:", "videoDescription").control<QLineEdit>();
        privacyRow_ = &form.choice("Audience:", "privacy", {"Only Me", "Friends", "Public"});
        optionRows_ = {&form.check("Ambient stream", "ambientStream"), &form.check("360° video", "isSpherical")};
        const auto update = [this](const QVariant&) { updateMenu(); };
        row.follow("streamDestinationGroups", update).follow("destination", update);
        return form.view();
    }

    void viewWillAppear() override { titleField_->setPlaceholderText(service_->defaultStreamTitle()); }

    void updateMenu() override {
        popUp_->clear();
        for (const auto& group : service_->streamDestinationGroups()) {
            if (popUp_->count() > 0) popUp_->addSeparatorItem();
            addHeading(group->description());
            for (const auto& destination : std::as_const(group->destinations))
                addChoice(destination->description(), destination, true);
        }
        updateControls();
        showChoiceOrFirst(service_->destination());
    }

    void updateControls() {
        const auto destination = service_->destination();
        const auto scheduled = std::dynamic_pointer_cast<HYFacebookStreamLiveVideoDestination>(destination);
        privacyRow_->setVisible(destination && destination->isUsersOwnWall());
        for (QWidget* row : optionRows_) row->setVisible(!scheduled);
        if (scheduled || !titleField_->isEnabled()) {
            titleField_->setText(scheduled ? scheduled->name : service_->videoTitle());
            descriptionField_->setText(scheduled ? scheduled->streamDescription : service_->videoDescription());
        }
        for (QLineEdit* field : {titleField_, descriptionField_}) field->setEnabled(!scheduled);
    }

    void choose(const Ref<Object>& choice) override {
        const auto destination = std::static_pointer_cast<HYFacebookStreamDestination>(choice);
        if (std::dynamic_pointer_cast<HYFacebookStreamGroupDestination>(destination))
            checkPermissions(service_, destination);
        service_->destination = destination;
    }

    const Service service_;
    QLineEdit *titleField_ = nullptr, *descriptionField_ = nullptr;
    QWidget* privacyRow_ = nullptr;
    std::array<QWidget*, 2> optionRows_{};
};

const bool added = addView<HYFacebookStreamingService, HYFacebookAccountStreamingServiceSetupViewController>();

} // namespace

} // namespace vela
