#include "app/base/shell/network/ReachabilityService.h"
#include "app/base/uikit/controls/images/ImageOperations.h"
#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/social/source/views/FacebookTargetMenu.h"
#include "app/kinds/social/source/views/HYSocialSourceServiceSettingsViewController.h"
#include "libs/accounts/kinds/NMFacebookAccount.h"
#include "libs/accounts/web/WebServices.h"
#include "libs/social/facebook/GraphRequests.h"
#include "libs/social/facebook/NMFacebookSocialSourceAPIClient.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/PopUpButton.h"
#include "platform/ui/TextField.h"
#include "platform/ui/Views.h"

namespace vela {

// A kind of content, and a target from the account's list or a typed id, which is checked half a second after typing.
class HYSocialSourceServiceSettingsFacebookViewController : public HYSocialSourceServiceSettingsViewController {
    using Service = HYSocialSourceServiceFacebook;
    using Configuration = Service::Configuration;
    enum TargetStatus { fetching, undetermined, valid, notFound, noPermission, notALiveVideo, notAPost, notAPage };

public:
    explicit HYSocialSourceServiceSettingsFacebookViewController(const Ref<Service>& service)
        : account_(std::static_pointer_cast<NMFacebookAccount>(service->account)) {
        addAction("contentTypeChanged:", [this](const ActionSender&) { contentTypeChanged(); });
        addAction("targetSelectionChanged:",
                  [this](const ActionSender&) { selectTarget(targetPopUp_->currentIndex()); });
        addAction("reloadTargets:", [this](const ActionSender&) { loadTargets(); });
        addAction("openPostInBrowser:", [this](const ActionSender&) {
            if (!openURL(postURL())) beep();
        });
        if (const auto running = service->ownConfiguration()) presentConfiguration(*running);
    }

    Property<bool> targetSelectionVisible{this, "targetSelectionVisible"}, customIDVisible{this, "customIDVisible"};
    Property<bool> openInBrowserEnabled{this, "openInBrowserEnabled"};

private:
    void presentConfiguration(const Configuration& running) {
        contentType_ = running.kind;
        if (const auto* typed = std::get_if<QString>(&running.target)) {
            postID_ = *typed;
            selectedTarget_ = QString();
        } else if (!std::holds_alternative<QUuid>(running.target)) {
            selectedTarget_ = running.target;
        }
    }

    QWidget* loadView() override {
        Form form(this, Form::Style::Embedded);
        form.bindTo(refOf(this));
        contentTypePopUp_ = addPopUp(form, "contentTypeChanged:");
        for (const char* title : {"Live Video Comments & Reactions", "Page Likes", "Post Reactions"})
            contentTypePopUp_->addItem(title);
        contentTypePopUp_->setCurrentIndex(contentType_);
        targetPopUp_ = addTargetRows(form, "targetSelectionChanged:", "targetSelectionVisible");
        form.wide(customIDLabel_ = new Label({}, Font::Note, Tone::Secondary)).shownIf("customIDVisible");
        auto* field = new TextField;
        field->setObjectValue(postID_);
        QObject::connect(field, &TextField::textEdited, field, [weak = weakOf(this)](const QString& text) {
            const auto self = weak.lock();
            if (!self) return;
            self->postID_ = text;
            self->checkCustomID();
        });
        form.wide(field).shownIf("customIDVisible");
        addStatusRow(form).shownIf("customIDVisible");
        form.wide(new QWidget)
            .addButton("Open in Browser", "openPostInBrowser:")
            .enabledIf("openInBrowserEnabled")
            .shownIf("!targetSelectionVisible");
        return form.view();
    }

    void viewDidLoad() override {
        checkCustomID();
        loadTargets();
    }

    void updateView() {
        targetLabel_->setText(std::array{"Live Video", "Page", ""}.at(contentType_));
        customIDLabel_->setText(std::array{"Live Video ID", "Page ID", "Post ID"}.at(contentType_));
        targetSelectionVisible = contentType_ != Configuration::postReactions;
        customIDVisible = usesCustomID();
        openInBrowserEnabled = postURL().isValid();
        showStatus(status_ <= valid ? std::array{grayDot, yellowDot, greenDot}.at(status_)() : redDot(),
                   std::array{"Fetching resource status.", "Resource status undetermined.", "Resource is valid.",
                              "Resource not found.",
                              "No permission to access resource or temporary Facebook API issue.",
                              "Resource is not a live video.", "Resource is not a post.", "Resource is not a page."}
                       .at(status_));
    }

    bool usesCustomID() const {
        return contentType_ == Configuration::postReactions ||
               (selectedTarget_ && std::holds_alternative<QString>(*selectedTarget_));
    }

    QUrl postURL() const {
        return isGraphID(postID_) ? WebServices::shared().url(NMWebServiceProvider::facebook, "web", '/' + postID_)
                                  : QUrl();
    }

    void contentTypeChanged() {
        contentType_ = Configuration::Kind(contentTypePopUp_->currentIndex());
        selectedTarget_.reset();
        status_ = fetching;
        checkCustomID();
        loadTargets();
    }

    // ---- The list

    void loadTargets() {
        isLoadingTargets = true;
        targetsRequest_ =
            fetchTargetsForContentType(contentType_, account_).subscribe([this](const FacebookTargetMenu& items) {
                items_ = items;
                isLoadingTargets = false;
                reselectSelectedTarget();
            });
    }

    void reselectSelectedTarget() {
        auto found = std::ranges::find_if(items_, [this](const FacebookTargetItem& item) {
            return selectedTarget_ ? item.target == selectedTarget_ : item.isEnabled;
        });
        const int place = int(found - items_.begin());
        if (found != items_.end()) {
            updateTargetMenu(place);
            return selectTarget(place);
        }
        // A video that has ended, for one. The service goes on as it is.
        const auto* video = std::get_if<Service::LiveVideo>(&*selectedTarget_);
        items_.append(FacebookTargetItem{});
        items_.append({video ? video->title : std::get<Service::Page>(*selectedTarget_).name, selectedTarget_});
        updateTargetMenu(place + 1);
    }

    void updateTargetMenu(int selected) {
        targetPopUp_->clear();
        for (const FacebookTargetItem& item : std::as_const(items_)) {
            if (item.title.isNull()) {
                targetPopUp_->addSeparatorItem();
                continue;
            }
            targetPopUp_->addItem(item.title);
            targetPopUp_->setItemEnabled(targetPopUp_->count() - 1, item.isEnabled);
        }
        targetPopUp_->setCurrentIndex(selected);
    }

    void selectTarget(int place) {
        selectedTarget_ = items_.value(place).target;
        updateView();
        propagateConfigurationToService();
    }

    void propagateConfigurationToService() {
        if (!selectedTarget_) return;
        if (!usesCustomID()) return propagate(std::make_shared<Configuration>(contentType_, *selectedTarget_));
        const bool isAcceptable = !postID_.isEmpty() && (status_ == valid || status_ == undetermined);
        propagate(isAcceptable ? std::make_shared<Configuration>(contentType_, postID_) : nullptr);
    }

    // ---- The typed id

    static TargetStatus targetStatusFromReturnedType(Configuration::Kind kind, const QString& type) {
        static const QStringList posts{"post", "link", "status", "photo", "video", "offer", "live_video"};
        if (kind == Configuration::liveCommentsAndReactions) return type == u"live_video" ? valid : notALiveVideo;
        if (kind == Configuration::pageLikes) return type == u"page" ? valid : notAPage;
        return posts.contains(type) ? valid : notAPost;
    }

    void checkCustomID() {
        const auto check = [kind = contentType_, account = account_](const QString& id) {
            const auto request =
                NMFacebookSocialSourceAPIClient::getTypeOfNode(id, account).map([kind](const QString& type) {
                    return targetStatusFromReturnedType(kind, type);
                });
            const auto afterError = [](const Error& error) {
                return error.domain() == NMFacebookAPIErrorDomain ? noPermission : undetermined;
            };
            return retryOnBecomesReachable<TargetStatus>(request, afterError, DefaultReachabilityService::instance())
                .startWith(fetching);
        };
        const auto take = [this](TargetStatus status) {
            status_ = status;
            updateView();
            if (status == valid || status == undetermined) propagateConfigurationToService();
        };
        idRequest_ = ValueStream<QString>::later(postID_, Seconds(0.5), Queue::main())
                         .flatMap(check)
                         .on(Queue::main())
                         .subscribe(take);
        updateView();
    }

    const NMFacebookUserAccount account_;
    Configuration::Kind contentType_ = Configuration::liveCommentsAndReactions;
    std::optional<Configuration::Target> selectedTarget_;
    QString postID_;
    TargetStatus status_ = fetching;
    FacebookTargetMenu items_; // as they stand in the menu
    PopUpButton *contentTypePopUp_ = nullptr, *targetPopUp_ = nullptr;
    QLabel* customIDLabel_ = nullptr;
    Token targetsRequest_, idRequest_;
};

static const bool added = addView<HYSocialSourceServiceFacebook, HYSocialSourceServiceSettingsFacebookViewController>();

} // namespace vela
