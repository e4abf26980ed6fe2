#include "app/core/rendering/compositions/AccountInputs.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "libs/accounts/testproviders/AccountsTest.h"

namespace vela::testing {
namespace {

struct OfferedAccounts : AccountsTest {
    static QList<OfferedAccount> offered() {
        return AccountInputs::offeredFor(*make<HYProtocolRenderer>(CompositionRef()), "user_TypeAccount");
    }
};

TEST_F(OfferedAccounts, CarryWhatCompositionsNeedAndGoWithTheirAccount) {
    const auto account = signIn(facebook);
    signIn(twitter);
    ASSERT_EQ(offered().size(), 2);
    const QVariantMap signing = offered()[0].data, graph = offered()[1].data;
    EXPECT_EQ(signing["accountTwitterConsmerKey"], server(twitter).clientID);
    EXPECT_FALSE(signing["accountTwitterAccessSecret"].toString().isEmpty());
    EXPECT_EQ(graph["accountType"], "Facebook");
    EXPECT_EQ(graph["accountAccessToken"], account->accessToken());
    EXPECT_EQ(graph["accountConsumerSecret"], server(facebook).clientSecret);
    EXPECT_EQ(graph["accountFacebookLiveVideoIdentifier"], "Yay");
    EXPECT_FALSE(graph.values().contains(server(facebook).user().email));

    account->setValueForKey("liveVideoIdentifier", "17");
    EXPECT_EQ(offered()[1].data["accountFacebookLiveVideoIdentifier"], "17");
    manager.removeAccount(account);
    EXPECT_EQ(offered().size(), 1);
}

} // namespace
} // namespace vela::testing
