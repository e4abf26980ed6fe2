#include "ControlTest.h"
#include "app/base/shell/LaunchSteps.h"
#include "app/core/layers/HYVideoLayer.h"
#include "app/core/layers/HYVideoLayerSetting.h"
#include "app/core/layers/LayerStack.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/remote/control/panels/HYXkeysDevice.h"
#include "platform/object/NotificationCenter.h"
#include "platform/web/WebEngine.h"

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

// Its first picture never comes.
struct LateCamera : HYSource {
    using HYSource::HYSource;
    HYSourceCategory category() const override { return HYSourceCategory::Video; }
    HYVideoSourceType type() const override { return HYVideoSourceType::Live; }
};

// What the web remote asks for when switches are pressed, by a clock that stands still in between.
const QString Presses = QStringLiteral(R"(
(async () => {
    let now = 10000, sent;
    performance.now = () => now;
    window.fetch = async url => (sent = url.match(/set(Live|Off)/)?.[0], {ok: true, text: async () => ''});
    const {Connection} = await import(`${location.origin}/data/Connection.js`);
    const show = '/api/v1/documents/1', first = `${show}/layers/a/variants/1`, second = `${show}/layers/a/variants/2`;
    const other = `${show}/layers/b`, cases = {
        'a wrong variant is corrected at once':
            [[0, 'press', second, 'setLive'], [20, 'off', first], [20, 'live', second], [500, 'press', first, 'setLive']],
        'a layer set has just switched it':
            [[0, 'act', `${show}/layer-sets/s/recall`], [20, 'off', other], [300, 'press', other, 'setLive']],
        'somebody else was quicker, and whoever presses again has looked':
            [[0, 'off', first], [0, 'live', second], [300, 'press', second, 'setLive'], [600, 'press', first, 'setLive']],
        'somebody else switched it while another layer was pressed':
            [[0, 'press', second, 'setLive'], [100, 'off', other], [400, 'press', other, 'setOff']],
        'a double click': [[0, 'press', second, 'setLive'], [200, 'press', second, undefined]],
        'panel: a key that is played in rhythm':
            [[0, 'press', second, 'setLive'], [150, 'press', second, 'setOff'], [300, 'press', second, 'setLive']],
        'panel: a double press on what runs for long': [[0, 'press', show, 'setLive'], [200, 'press', show, undefined]],
    };
    const faults = [];
    for (const [title, steps] of Object.entries(cases)) {
        const connection = new Connection(() => {}), begin = now += 10000;
        window.velaCastPanel = title.startsWith('panel');
        const show = (path, state) => connection.mirror.apply(
            {event: 'changed', data: {type: 'variants', links: {self: path}, attributes: {'live-state': state}}});
        connection.state = 'open';
        for (const path of [first, second, other]) await show(path, path === second ? 'off' : 'live');
        for (const [time, step, path, wanted] of steps) {
            now = begin + time;
            sent = undefined;
            if (step === 'act') await connection.act(path);
            else if (step !== 'press') await show(path, step);
            else if (await connection.toggle(path), sent !== wanted) faults.push(`${title}: ${sent} after ${time} ms`);
        }
    }
    return faults.join(', ');
})().catch(String).then(faults => window.test.postMessage(faults));
)");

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
    EXPECT_TRUE(panel->comesToShow({56})) << "the second show has it now";
    setupOf(*show, "stale")->remoteSurface = other;
    EXPECT_EQ(setupOf(*show, "stale")->takenBy(), second->displayName());
    setupOf(*show, "stale")->takePanel();
    EXPECT_TRUE(panel->comesToShow({33}));
    setupOf(*second, "stale")->takePanel();
    EXPECT_TRUE(panel->comesToShow({56}));
    second->close();
    EXPECT_TRUE(panel->comesToShow({33}));
    show->close();
    EXPECT_TRUE(panel->lit.empty());
    EXPECT_FALSE(other->interactor());
}

// As at a log-out.
TEST_F(Panels, GoDarkThoughTheDisplayHasGone) {
    const VirtualPanel panel("dark", 1029);
    setupOf(*show, "dark")->remoteSurface = desk;
    desk->setButtons({{1, 0, 1, 1, "", Live}});
    ASSERT_THAT(panel.lit, ElementsAre(40));
    LaunchSteps::run(LaunchSteps::HasLostDisplay);
    EXPECT_TRUE(panel.lit.empty());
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

    const auto refused =
        storeSurface("refused", {{"buttons", QVariantList{button(0, 0, 1, "layers/gone", "setLive")}}});
    setupOf(*show, "real")->remoteSurface = refused;
    ASSERT_TRUE(eventually([&] { return refused->buttons().size() == 1; }));
    panel.press({0});
    const auto& troubles = *show->showController->troubles();
    EXPECT_TRUE(eventually([&] { return troubles.gravest().text.contains("panel"); }));
    setupOf(*show, "real")->remoteSurface = desk;
    EXPECT_FALSE(troubles.gravest().text.contains("panel"));
    ASSERT_TRUE(eventually([&] { return desk->buttons().size() == 1; }));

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
    get(apiEndpointForDocument(show->identifier()) + '/' + target + "/setLive?pw=secret");
    ASSERT_TRUE(panel.comesToShow(red));
    server->setEnabled(false);
    EXPECT_TRUE(panel.comesToShow({})) << "nobody would put it out";
}

TEST_F(Surfaces, APressIsAboutWhatWasSeen) {
    const auto page = WebEngine::shared()->makePage({.isPrivate = true, .messageHandler = "test"});
    std::optional<QString> faults;
    page->onFinish = [&] { page->evaluate(Presses); };
    page->onMessage = [&](const QVariant& body) { faults = body.toString(); };
    page->load(Granted<QUrl>::ofProgram(httpUrlForEndpoint("/data/Connection.js")));
    ASSERT_TRUE(eventually([&] { return faults.has_value(); }));
    EXPECT_EQ(faults->toStdString(), "");
}

TEST_F(Surfaces, AWrongVariantIsCorrectedAtOnce) {
    const QString target = postLayer("singlevideo").mid(D.size() + 1) + "/variants/";
    const auto layer = show->layers->layers().first();
    const auto right = layer->editSetting(), wrong = layer->addSetting();
    const auto desk = storeSurface("desk", {{"buttons", QVariantList{button(0, 0, 1, target + right->identifier()),
                                                                     button(1, 0, 1, target + wrong->identifier())}}});
    const VirtualPanel panel("real", 1029);
    setupOf(*show, "real")->remoteSurface = desk;
    ASSERT_TRUE(eventually([&] { return desk->buttons().size() == 2; }));
    const auto press = [&](int column) {
        panel.press({8 * column});
        return eventually([&] {
            const auto isOn = [&](int place) {
                const HYLiveState state = desk->buttons()[place].liveState;
                return state == LiveStartup || state == Live;
            };
            return isOn(column) && !isOn(1 - column);
        });
    };
    EXPECT_TRUE(press(0));
    EXPECT_TRUE(press(1) && press(0));

    const Ref<HYSource> late = make<LateCamera>(show);
    show->sourceRepository->insertSource(late);
    wrong->setSource(late, "hyIn_VideoSourceAImage");
    EXPECT_TRUE(press(1) && press(0)) << "while its first picture is awaited";
    EXPECT_TRUE(layer->requestedSetting() == right);
}
