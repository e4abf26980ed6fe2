#include "app/core/rendering/compositions/AccountInputs.h"
#include "app/window/editors/tests/EditorsTest.h"
#include "libs/accounts/protocols/ServiceAccount.h"
#include "platform/ui/PopUpButton.h"

namespace vela::testing {
namespace {

struct Named : ServiceAccount {
    explicit Named(const QString& uuid) : uuid(uuid) {}
    QString uuidString() const override { return uuid; }
    const QString uuid;
};

struct AccountEditor : EditorsTest {
    ~AccountEditor() override { AccountInputs::offer({}); }
};

TEST_F(AccountEditor, OffersWhatTheCompositionAllowsAndFollowsUndo) {
    const QString key = "user_TypeAccount";
    const OfferedAccount ann{std::make_shared<Named>("A"), "Facebook", "ann"};
    const OfferedAccount bob{std::make_shared<Named>("B"), "Twitch", "bob"};
    const OfferedAccount cat{std::make_shared<Named>("C"), "YouTube", "cat"};
    AccountInputs::offer({ann, bob});
    edit({{key, "string"}}, {{"hy_Accounts_" + key, "YouTube,Twitch"}, {"hy_InputAutoSelection", key}});
    auto* popUp = control<PopUpButton>(key);
    EXPECT_EQ(popUp->currentText(), "bob Twitch");

    AccountInputs::offer({cat, ann, bob});
    ASSERT_TRUE(spinUntil([&] { return popUp->itemText(0) == "cat YouTube"; }));
    EXPECT_EQ(popUp->findText("ann Facebook"), -1);
    popUp->setCurrentText("None");
    Q_EMIT popUp->activated(popUp->currentIndex());
    endStep();
    EXPECT_FALSE(variant->dictionaryRepresentation().contains("accountDataPersistance"));

    undo->undo();
    EXPECT_TRUE(spinUntil([&] { return popUp->currentText() == "bob Twitch"; }));
    EXPECT_EQ(variant->dictionaryRepresentation()["accountDataPersistance"].toMap()[key].toMap()["accountUsername"],
              "bob");
}

} // namespace
} // namespace vela::testing
