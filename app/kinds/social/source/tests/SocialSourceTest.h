#pragma once

#include "app/core/document/tests/DocumentTest.h"
#include "app/kinds/social/comments/CommentStore.h"
#include "app/kinds/social/source/HYSocialSource.h"
#include "app/kinds/social/source/services/HYSocialSourceServiceFacebook.h"
#include "app/kinds/social/source/services/HYSocialSourceServiceYouTube.h"
#include "libs/accounts/testproviders/AccountsTest.h"
#include "libs/networking/NMOnlineDefaults.h"
#include "libs/social/testplatforms/LocalFacebook.h"
#include "libs/social/testplatforms/LocalYouTube.h"

#include "libs/accounts/kinds/NMFacebookAccount.h"

namespace vela::testing {

// A show, both platforms, and Ann's account at YouTube, which has the broadcasts "a" and "b". Chats are polled quickly.
struct SocialSourceTest : AccountsTest {
    using YouTube = HYSocialSourceServiceYouTube;
    using Facebook = HYSocialSourceServiceFacebook;
    struct Shows : DocumentTest {
        void TestBody() override {}
    } shows;
    LocalYouTube& youTube = addPlatform<LocalYouTube>(server(youtube));
    LocalFacebook& faceBook = addPlatform<LocalFacebook>(server(facebook));
    const Ref<NMAccount> ann = signIn(youtube);
    Ref<HYDocument> show;

    void SetUp() override {
        NMOnlineDefaults::sharedOnlineDefaults().setLocaleDefaults(
            {QVariantMap{{NMLocaleNameKey, NMOnlineDefaults::currentUserLocale()},
                         {"HYYouTubeCommentsMinimumRefreshIntervalSeconds", 0.05}}});
        youTube.setBroadcast({.id = "a", .title = "Morning", .viewers = 7});
        youTube.setBroadcast({.id = "b", .title = "Evening"});
        shows.SetUp();
        show = shows.blank();
        show->showController->showSettings->width = 320;
        show->showController->showSettings->height = 180;
    }
    void TearDown() override { shows.TearDown(); }

    static bool eventually(const std::function<bool()>& condition) { return spinUntil(condition, 60000); }
    static SocialConfiguration chat(const QString& broadcast) {
        return std::make_shared<YouTube::Configuration>(
            YouTube::ContentType::liveChat,
            YouTube::Resource{YouTube::Resource::liveChat, LocalYouTube::chatOf(broadcast), "Title " + broadcast});
    }
    Ref<HYSocialSource> addSource() {
        const auto source = make<HYSocialSource>(show);
        show->sourceRepository->insertSource(source);
        return source;
    }
    Ref<Facebook> facebookService() {
        return make<Facebook>(std::static_pointer_cast<NMFacebookAccount>(signIn(facebook)),
                              show->outputDestinationManager, "Fans");
    }
    static QStringList textsIn(const Show& show) {
        QStringList texts;
        for (const auto& comment : show.attachment<CommentStore>()->comments()) texts.append(comment->comment());
        return texts;
    }
    bool arrives(const QString& text) {
        return eventually([&] { return textsIn(*show).contains(text); });
    }
};

} // namespace vela::testing
