#include "ControlTest.h"
#include "app/remote/control/panels/HYXkeysDevice.h"
#include "platform/object/NotificationCenter.h"

#include <gmock/gmock.h>

using namespace vela;
using namespace vela::testing;
using ::testing::ElementsAre;
using SurfaceButton = HYRemoteSurface::Button;
using enum HYLiveState;

namespace {

// Without the server no page is loaded, and the test says which buttons there are.
struct Panels : ControlTest {
    Ref<HYRemoteSurface> desk, other;
    void SetUp() override {
        ControlTest::SetUp();
        desk = storeSurface("desk");
        other = storeSurface("other");
        server->setEnabled(false);
    }
};

struct Surfaces : ControlTest {};

} // namespace

TEST_F(Surfaces, FollowTheDataStore) {
    QStringList heard;
    std::vector<Token> tokens;
    for (auto& name :
         {HYDocumentDidAddRemoteSurface, HYDocumentDidModifyRemoteSurface, HYDocumentDidRemoveRemoteSurface})
        tokens.push_back(NotificationCenter::shared().observe(name, [&](Notification& each) { heard += each.name; }));

    const auto late = storeSurface("late");
    ASSERT_TRUE(late);
    EXPECT_EQ(late->name(), "Untitled Control Surface");
    const auto early = storeSurface("early", {{"createdAt", "2026-01-31T18:30:00.000+01:00"}});
    for (const QVariantMap& fault :
         {QVariantMap{{"createdAt", "2026-01-31"}}, {{"gridWidth", "4"}}, {{"gridHeight", 1.5}}})
        EXPECT_FALSE(storeSurface("bad", fault));
    EXPECT_THAT(show->attachment<HYRemoteSurfaceManager>()->remoteSurfaces(), ElementsAre(early, late));

    EXPECT_EQ(storeSurface("late", {{"title", "Desk"}}), late);
    EXPECT_EQ(late->name(), "Desk");
    ask("DELETE", D + Prefix + "bad");
    ask("DELETE", D + Prefix + "late");
    EXPECT_THAT(heard, ElementsAre(HYDocumentDidAddRemoteSurface, HYDocumentDidAddRemoteSurface,
                                   HYDocumentDidModifyRemoteSurface, HYDocumentDidRemoveRemoteSurface));
}

TEST_F(Panels, LightTheKeysUnderAButton) {
    constexpr qint64 huge = 1'000'000'000'000, most = std::numeric_limits<qint64>::max();
    const struct {
        int product;
        SurfaceButton button;
        std::set<int> lit;
    } cases[] = {{1029, {1, 2, 2, 1, "", Live}, {32 + 10, 32 + 18}},
                 {1029, {1, 2, 1, 1, "", LiveShutdown}, {10}},
                 {1029, {1, 2, 1, 1, "", LiveStartup}, {}},
                 {1029, {2, 0, huge, 1, "", Live}, {32 + 16, 32 + 24}},
                 {1029, {2, 0, most, 1, "", Live}, {}},
                 {1227, {15, 7, 1, 1, "", Live}, {255}},
                 {1049, {2, 1, 1, 1, "", Live}, {8}},
                 {1049, {3, 3, 1, 2, "", Live}, {19}},
                 {1127, {0, 1, 1, 1, "", Live}, {}},
                 {1343, {0, 0, 1, 1, "", Live}, {}},
                 {9999, {9, 7, 2, 2, "", Live}, {80 + 79}}};
    for (const auto& [product, button, lit] : cases) {
        SCOPED_TRACE(product);
        const VirtualPanel panel("lights", product);
        setupOf(*show, "lights")->remoteSurface = desk;
        desk->setButtons({button});
        EXPECT_EQ(panel.lit, lit);
        desk->setButtons({});
        EXPECT_TRUE(panel.lit.empty());
    }
}

TEST_F(Panels, DriveTheOutputPins) {
    VirtualPanel panel("wires", 1244);
    setupOf(*show, "wires")->remoteSurface = desk;
    for (const HYLiveState state : {Live, Off}) {
        desk->setButtons({{3, 1, 1, 1, "", state}});
        EXPECT_EQ(panel.others.last(), (QByteArray("\xb3\x01") + char(state == Live)).leftJustified(35, 0));
    }
}

TEST_F(Panels, TellTheCellOfAKey) {
    struct Setup : HYRemoteDeviceSetup {
        QList<QPoint> cells;
        bool triggerButtonAt(qint64 x, qint64 y) override { return cells.append(QPoint(x, y)), true; }
    };
    const struct {
        int product, key;
        QList<QPoint> cells;
    } cases[] = {{1227, 19, {{2, 3}}}, {1244, 6, {{2, 1}}}, {1080, 2, {{2, 0}}}, {1080, 3, {}}};
    for (const auto& [product, key, cells] : cases) {
        const VirtualPanel panel("keys", product);
        const auto setup = make<Setup>();
        setup->remoteSurface = desk;
        setup->remoteDevice = setupOf(*show, "keys")->remoteDevice();
        panel.press({key});
        EXPECT_EQ(setup->cells, cells) << product;
    }
}

TEST_F(Panels, ShowNothingStale) {
    std::optional<VirtualPanel> panel(std::in_place, "stale", 1029);
    const VirtualPanel keeper("keeper", 1029);
    const auto setup = setupOf(*show, "stale");
    setup->remoteSurface = desk;
    setupOf(*show, "keeper")->remoteSurface = other;
    desk->setButtons({{0, 0, 1, 1, "", Live}});
    other->setButtons({{0, 1, 1, 1, "", Live}});
    desk->setButtons({{1, 0, 1, 1, "", Live}}); // moved
    EXPECT_THAT(panel->lit, ElementsAre(40));

    panel.reset();
    EXPECT_FALSE(setup->remoteDevice->isConnected());
    panel.emplace("stale", 1029);
    EXPECT_THAT(panel->lit, ElementsAre(40));

    setup->remoteSurface = other; // whose buttons are there already
    EXPECT_THAT(panel->lit, ElementsAre(33));
    EXPECT_FALSE(desk->interactor());

    const auto second = blank();
    setupOf(*second, "stale")->remoteSurface = desk;
    desk->setButtons({{3, 0, 1, 1, "", Off}});
    desk->setButtons({{3, 0, 1, 1, "", Live}});
    EXPECT_THAT(panel->lit, ElementsAre(33)) << "the first show keeps its panel";

    setupOf(*show, "stale")->remoteSurface = nullptr;
    EXPECT_THAT(panel->lit, ElementsAre(56)) << "the second show has it now";
    setupOf(*show, "stale")->remoteSurface = other;
    second->close();
    EXPECT_THAT(panel->lit, ElementsAre(33));
    show->close();
    EXPECT_TRUE(panel->lit.empty());
    EXPECT_FALSE(other->interactor());
}

TEST_F(Panels, AreStoredWithTheShow) {
    ASSERT_TRUE(storeShow(show, url, HYDocument::SaveAs));
    show->close();
    const auto entry = [](const QString& device, const QString& kind, const QString& surface) {
        return QVariantMap{
            {"deviceIdentifier", device}, {"deviceClass", kind}, {"remoteControlSurfaceIdentifier", surface}};
    };
    editStored([&](QVariantMap& document) {
        const QVariantList setups{5, entry("later", "Xkeys", "desk"), entry("lost", "Xkeys", "gone"),
                                  entry("foreign", "Pedal", "desk")};
        document["remoteDeviceSetups"] = QVariantMap{{"deviceSetups", setups}};
    });
    show = open(path);
    const auto later = setupOf(*show, "later");
    ASSERT_TRUE(later && later->remoteSurface());
    EXPECT_EQ(later->remoteDeviceName(), "<unknown>");
    EXPECT_FALSE(setupOf(*show, "foreign"));
    const VirtualPanel panel("later", 1029);
    EXPECT_TRUE(later->remoteDevice());
    EXPECT_FALSE(show->isDocumentEdited());

    later->remoteSurface = nullptr;
    EXPECT_TRUE(show->isDocumentEdited());
    ASSERT_TRUE(storeShow(show, url, HYDocument::Save));
    QHash<QString, QVariant> surfaces;
    for (const QVariant& each : at(stored(path), "remoteDeviceSetups/deviceSetups").toList())
        surfaces.insert(at(each, "deviceIdentifier").toString(), at(each, "remoteControlSurfaceIdentifier"));
    EXPECT_FALSE(surfaces.contains("later"));
    EXPECT_EQ(surfaces["lost"], QVariant("gone"));
}

TEST_F(Surfaces, APanelSwitchesALayerThroughTheRealPage) {
    const QString layer = postLayer("lowerthirds"), target = layer.mid(D.size() + 1);
    const auto desk = storeSurface("desk", {{"buttons", QVariantList{button(1, 2, 2, target)}}});
    const VirtualPanel panel("real", 1029);
    const std::set<int> red{42, 50};
    setupOf(*show, "real")->remoteSurface = desk;
    ASSERT_TRUE(eventually([&] { return desk->buttons().size() == 1; }));

    panel.press({10, 18}); // one wide cap, one press
    EXPECT_TRUE(panel.comesToShow(red));
    EXPECT_TRUE(comesToBe(layer, "live"));
    get(layer + "/setOff");
    EXPECT_TRUE(panel.comesToShow({}));

    // Each of these needs the page anew.
    const std::function<void()> upsets[] = {[&] {
                                                server->setEnabled(false);
                                                server->setEnabled(true);
                                            },
                                            [&] { show->uniqueIdentifier = Show::newUniqueIdentifier(); },
                                            [&] { HYHTTPSecurityProvider::shared().password = QString("secret"); }};
    bool isLive = false;
    for (const auto& upset : upsets) {
        upset();
        isLive = !isLive;
        const QString action = isLive ? "/setLive?pw=secret" : "/setOff?pw=secret";
        ASSERT_EQ(get(apiEndpointForDocument(show->identifier()) + '/' + target + action).status, 200);
        ASSERT_TRUE(panel.comesToShow(isLive ? red : std::set<int>()));
    }
    panel.press({18});
    EXPECT_TRUE(panel.comesToShow({}));
}
