#include "Compositions.h"
#include "app/core/rendering/compositions/HYProtocolRenderer.h"
#include "app/core/rendering/templates/CompositionReach.h"
#include "app/core/rendering/templates/HYFilterTemplateMenuFactory.h"
#include "app/core/rendering/templates/HYFilterTemplateRepository.h"
#include "app/core/rendering/templates/HYProtocolCompositionTemplate.h"
#include "app/core/show/Show.h"
#include "libs/foundation/Strings.h"
#include "platform/composition/PatchDescription.h"
#include "platform/composition/PatchRegistry.h"
#include "platform/composition/PlugInHost.h"
#include "platform/data/Bundle.h"
#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"
#include "platform/data/SystemVersion.h"
#include "platform/data/UserDefaults.h"
#include "platform/graphics/Canvas.h"
#include "platform/testing/LocalServer.h"
#include "platform/testing/Testing.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Locks.h"
#include "platform/ui/Menu.h"

#include <QDir>
#include <QTemporaryDir>
#include <future>
#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;

namespace {

struct Templates : ::testing::Test {
    QTemporaryDir folder;

    QString write(const QString& name, const QVariantMap& attributes, const QList<PassedPort>& ports = {{"x"}}) {
        const QString path = folder.filePath(name);
        QDir().mkpath(QFileInfo(path).path());
        EXPECT_TRUE(writePropertyListFile(path, compositionDictionary(ports, attributes)));
        return path;
    }
    template <typename T = HYProtocolCompositionTemplate> static Ref<T> read(const QString& path) {
        return HYCompositionTemplate::withCompositionURL<T>(QUrl::fromLocalFile(path));
    }
    Ref<HYProtocolCompositionTemplate> make(const QString& identifier, double version) {
        const QString file = QStringLiteral("made %1.qtz").arg(++made_);
        return read(write(file, {{"hy_LayerIdentifier", identifier}, {"hy_LayerVersion", version}}));
    }
    QVariantMap filter(const QString& identifier, const QString& name, double version = 1) const {
        return {{"hy_FilterIdentifier", identifier},
                {"hy_FilterVersion", version},
                {"name", name},
                {"protocols", QVariantList{CompositionProtocolImageFilter}}};
    }

private:
    int made_ = 0;
};

QVariantMap patch(const QString& className, const QString& stateKey, const QVariant& state) {
    return {{"class", className}, {"key", className}, {"state", QVariantMap{{stateKey, state}}}};
}

} // namespace

TEST_F(Templates, ReadWhatTheFileSays) {
    const QString plain = write("Lower Third.qtz", {{"category", "Titles"}, {"description", "Names"}});
    const auto first = read(plain);
    ASSERT_TRUE(first);
    EXPECT_EQ(first->name(), "Lower Third");
    EXPECT_EQ(first->compositionIdentifier(), stringWithMD5OfData(*readFile(plain)));
    EXPECT_EQ(first->version(), 1.0);
    EXPECT_EQ(first->tagline(), "Names");
    EXPECT_EQ(first->categories(), "\"Titles\"");
    const auto second = read(write("b.qtz", {{"hy_Categories", "Titles, Sports"},
                                             {"hy_HelpURL", "javascript:alert(1)"},
                                             {"protocols", QVariantList{"com.nemba.marbeck.protocol.layer"}}}));
    EXPECT_EQ(second->categoryArray(), (QStringList{"Titles", " Sports"}));
    EXPECT_EQ(second->category(), "Titles");
    EXPECT_TRUE(second->helpURL().isEmpty());
    EXPECT_TRUE(second->isConformingToLayerProtocol());

    EXPECT_FALSE(make("com.nemba.marbeck.layer.iphonedemo", 1.4));
    EXPECT_TRUE(make("com.nemba.marbeck.layer.iphonedemo", 1.5));
    EXPECT_FALSE(read(folder.filePath("missing.qtz")));
    ASSERT_TRUE(writeFileAtomically(folder.filePath("text.qtz"), "Hello"));
    EXPECT_FALSE(read(folder.filePath("text.qtz")));
    EXPECT_FALSE(HYCompositionTemplate::withCompositionURL<HYCompositionTemplate>(QUrl("https://example.com/a.qtz")));
}

TEST_F(Templates, OlderPatchesAreReplacedInMemoryOnly) {
    const QVariantMap timeLine = patch("QCTimeLine", "timeLines", QVariantMap{{"timeLines", QVariantList{}}});
    const QVariantMap interpolation =
        patch("QCInterpolation", "ivarInputPortStates", QVariantMap{{"inputDuration", QVariantMap{{"value", 2}}}});
    const QVariantMap inner = patch("Macro", "nodes", QVariantList{timeLine, interpolation});
    const QVariantMap root{{"rootPatch", patch("Macro", "nodes", QVariantList{inner})}};
    const QString path = folder.filePath("old.qtz");
    ASSERT_TRUE(writePropertyListFile(path, root));

    const SystemVersion present = systemVersion();
    for (const bool isNew : {true, false}) {
        overrideSystemVersion({.major = isNew ? 14 : 13});
        const auto known = read(path);
        const auto composition = known->composition();
        const auto& nodes = composition->rootPatch()->nodes.at(0)->nodes;
        EXPECT_EQ(nodes.at(0)->className, isNew ? "QCNMTimeLinePlugIn" : "QCTimeLine");
        EXPECT_EQ(nodes.at(1)->className, isNew ? "QCNMInterpolationPlugIn" : "QCInterpolation");
        EXPECT_EQ(nodes.at(1)->inputValues.value("inputDuration"), 2);

        const auto entry = known->dictionaryRepresentation(folder.path());
        ASSERT_TRUE(entry);
        EXPECT_EQ(readDictionaryFile(folder.filePath(entry->value("filename").toString())).valueOr({}), root);
    }
    overrideSystemVersion(present);
}

TEST_F(Templates, CompositionsOfADocumentKeepTheirOwnFiles) {
    const QString package = folder.filePath("Layers");
    QDir().mkpath(package);
    QSet<QString> names;
    for (const QString identifier : {"a/b", "a_b", "../../escaped", "line\nbreak", "Who? What.hylayer"}) {
        const auto made = make(identifier, 1);
        for (int time = 0; time < 2; ++time) { // saving again changes nothing
            const auto entry = made->dictionaryRepresentation(package);
            ASSERT_TRUE(entry);
            const QString name = entry->value("filename").toString();
            names.insert(name);
            EXPECT_FALSE(name.contains('?')) << "many sticks can't store it";
            EXPECT_EQ(readDictionaryFile(package + '/' + name).valueOr({}).value("hy_LayerIdentifier"), identifier);
        }
    }
    EXPECT_TRUE(names.contains("a_b.1.000.qtz"));
    EXPECT_EQ(names.size(), 5);
    EXPECT_EQ(QDir(package).entryList(QDir::Files | QDir::Hidden).size(), 5);
    EXPECT_EQ(make("com.x.lower-third", 2.5)->dictionaryRepresentation()->value("filename"),
              "com.x.lower-third.2.500.qtz");
}

TEST_F(Templates, TheNewestOfEachMajorVersionIsKept) {
    auto repository = vela::make<HYCompositionRepository>();
    const auto first = make("x", 1.5);
    EXPECT_TRUE(repository->addTemplate(make("x", 1.2)));
    EXPECT_TRUE(repository->addTemplate(first));
    EXPECT_FALSE(repository->addTemplate(make("x", 1.2)));
    EXPECT_FALSE(repository->addTemplate(make("x", 1.5)));
    EXPECT_TRUE(repository->addTemplate(make("x", 2.0)));
    EXPECT_EQ(repository->templatesController()->content.size(), 2);
    EXPECT_EQ(repository->templateWithIdentifier(first->identifier()), first);
    EXPECT_EQ(repository->templateForCompositionIdentifier("x")->version(), 2.0);
    const struct {
        double asked, found;
    } cases[] = {{1.2, 1.5}, {1.5, 1.5}, {1.6, 0}, {2.0, 2.0}, {3.0, 0}, {1.49995, 1.5}, {1.50005, 1.5}, {1.5002, 0}};
    for (const auto& [asked, found] : cases) {
        const auto known = repository->templateForCompositionIdentifier("x", asked);
        EXPECT_EQ(known ? known->version() : 0, found) << asked;
    }
    repository->addCategories({"A", "B", "A"});
    EXPECT_EQ(repository->getSortIndexForCategory("unknown"), 2);
    EXPECT_TRUE(repository->getCategoryAtSortIndex(2).isNull());
}

TEST_F(Templates, WhatAShowBringsServesThatShowAlone) {
    struct Repository : HYCompositionRepository {
        Template templateAtURL(const QUrl& url) const override { return read(url.toLocalFile()); }
    };
    auto repository = vela::make<Repository>();
    const auto shipped = make("title", 1.2);
    repository->addTemplate(shipped);
    const auto bring = [&](const Ref<Show>& show, const QString& name, const QString& identifier, double version) {
        write(name + "/it.qtz", {{"name", name}, {"hy_LayerIdentifier", identifier}, {"hy_LayerVersion", version}});
        repository->addCompositionTemplates(
            {QVariantMap{{"compositionIdentifier", identifier}, {"version", version}, {"filename", "it.qtz"}}},
            folder.filePath(name), show);
    };
    const auto mine = vela::make<Show>();
    auto strangers = vela::make<Show>();
    bring(strangers, "Trap", "title", 99.0);
    bring(strangers, "Stranger's", "own", 1.0);
    bring(mine, "Mine", "own", 1.0);
    EXPECT_EQ(repository->templateForCompositionIdentifier("title"), shipped);
    EXPECT_EQ(repository->templatesController()->content.size(), 1);
    const auto nameFor = [&](const Ref<Show>& show, const QString& identifier, std::optional<double> version) {
        const auto found = repository->templateForShow(show, identifier, version);
        return found ? found->name() : QString();
    };
    mine->documentIsOpening = true;
    strangers->documentIsOpening = true;
    EXPECT_EQ(nameFor(strangers, "title", 99.0), "Trap");
    EXPECT_EQ(nameFor(mine, "title", 99.0), "");
    EXPECT_EQ(nameFor(mine, "title", 1.0), shipped->name());
    EXPECT_EQ(nameFor(mine, "own", 1.0), "Mine");
    EXPECT_EQ(nameFor(strangers, "own", 1.0), "Stranger's");
    EXPECT_EQ(nameFor(strangers, "title", {}), "Trap") << "sources store no version";
    EXPECT_EQ(nameFor(mine, "title", {}), shipped->name());

    mine->documentIsOpening = false;
    const auto pasted = repository->templateForShow(mine, "title", 99.0);
    ASSERT_TRUE(pasted);
    strangers.reset();
    bring(vela::make<Show>(), "Third", "other", 1.0);
    EXPECT_EQ(repository->propertyListRepresentation({pasted->identifier()}, folder.path())->size(), 1)
        << "it is saved with the show that it was pasted into";
    EXPECT_EQ(repository->templateForShow(mine, "title", 99.0), pasted) << "undo may bring it back";
}

TEST_F(Templates, PicturesOfAStrangersCompositionWaitForTheUser) {
    ASSERT_TRUE(PlugInHost::shared().load(Bundle::main().plugInsPath() + "/QCNMImageImporter.plugin"));
    const QString picture = folder.filePath("picture.png");
    QImage image(16, 9, QImage::Format_RGB32);
    image.fill(Qt::red);
    ASSERT_TRUE(image.save(picture));
    const auto loading = [&](const QString& identifier, const QString& address) {
        const QVariantMap state{{"customInputPortStates", QVariantMap{{"inputImageLocation", address}}}};
        const QVariantMap importer{
            {"class", "QCPlugInPatch"}, {"identifier", "QCNMImageImporterPlugIn"}, {"key", "i"}, {"state", state}};
        const QVariantMap from{{"node", "i"}, {"port", "outputPictureLocation"}, {"key", "from"}};
        const QVariantMap macro{{"nodes", QVariantList{importer}}, {"publishedOutputPorts", QVariantList{from}}};
        const QString path = folder.filePath(identifier + ".qtz");
        EXPECT_TRUE(
            writePropertyListFile(path, QVariantMap{{"hy_LayerIdentifier", identifier},
                                                    {"rootPatch", QVariantMap{{"class", "Macro"}, {"state", macro}}}}));
        return read(path);
    };
    struct Repository : HYCompositionRepository {
        Template templateAtURL(const QUrl& url) const override { return read(url.toLocalFile()); }
    };
    const auto show = vela::make<Show>();
    show->documentIsOpening = true;
    const auto elsewhere = vela::make<Repository>();

    const auto own = loading("own", picture);
    const auto here = vela::make<Repository>();
    here->addTemplate(own);
    const auto saved = here->propertyListRepresentation({own->identifier()}, folder.path());
    ASSERT_TRUE(saved);
    elsewhere->addCompositionTemplates(*saved, folder.path(), show);
    ASSERT_TRUE(elsewhere->templateForShow(show, "own", 1.0));
    EXPECT_TRUE(Reach::heldBackIn(*show).isEmpty()) << "it was saved here";

    ASSERT_TRUE(loading("strangers", picture) && loading("drawn", "data:image/png;base64,iVBORw0KGgo="));
    for (const char* name : {"strangers", "drawn"})
        elsewhere->addCompositionTemplates(
            {QVariantMap{{"compositionIdentifier", name}, {"version", 1.0}, {"filename", QString(name) + ".qtz"}}},
            folder.path(), show);
    const QList<Reach> held = Reach::heldBackIn(*show);
    EXPECT_EQ(held.size(), 1) << "a picture that stands in its address comes from nowhere";
    const auto renderer = vela::make<HYProtocolRenderer>(elsewhere->templateForShow(show, "strangers", 1.0));
    const auto isLoaded = [&] {
        Canvas canvas({16, 9});
        return renderer->renderAtTime(canvas, hostSeconds()) && renderer->valueForOutputKey("from") == picture;
    };
    for (int i = 0; i < 20; ++i, std::this_thread::sleep_for(std::chrono::milliseconds(10))) ASSERT_FALSE(isLoaded());
    Reach::allow(held);
    EXPECT_TRUE(spinUntil(isLoaded));
}

TEST_F(Templates, PicturesThatAShowNamesForAnInstalledCompositionWaitForTheUser) {
    ASSERT_TRUE(PlugInHost::shared().load(Bundle::main().plugInsPath() + "/QCNMImageImporter.plugin"));
    const LocalServer server([](const auto&, auto& client) { client.answer(404); });
    const QVariantMap importer{{"class", "QCPlugInPatch"}, {"identifier", "QCNMImageImporterPlugIn"}, {"key", "i"}},
        passedOn{{"sourceNode", "h"},
                 {"sourcePort", "value"},
                 {"destinationNode", "i"},
                 {"destinationPort", "inputImageLocation"}},
        address{{"node", "h"}, {"port", "value"}, {"key", "Address"}},
        title{{"node", "t"}, {"port", "string"}, {"key", "Title"}};
    const QVariantMap macro{{"nodes", QVariantList{importer, QVariantMap{{"class", "Hold"}, {"key", "h"}},
                                                   QVariantMap{{"class", "Text"}, {"key", "t"}}}},
                            {"connections", QVariantList{passedOn}},
                            {"publishedInputPorts", QVariantList{address, title}}};
    const QString path = folder.filePath("installed.qtz");
    ASSERT_TRUE(
        writePropertyListFile(path, QVariantMap{{"rootPatch", QVariantMap{{"class", "Macro"}, {"state", macro}}}}));
    const auto installed = read(path);
    const auto isAsked = [&](HYProtocolRenderer& renderer, const char* target) {
        Canvas canvas({16, 9});
        renderer.renderAtTime(canvas, hostSeconds());
        return std::ranges::any_of(server.requests(), [&](const auto& each) { return each.target == target; });
    };

    const auto show = vela::make<Show>();
    const QVariantMap stored{{"Address", server.url("/strangers")}, {"Title", "https://a.test is only shown"}};
    const QList<Reach> named = picturesNamedIn(installed, stored);
    ASSERT_EQ(named.size(), 1);
    EXPECT_TRUE(
        picturesNamedIn(installed, {{"Address", "data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg'/>"}})
            .isEmpty())
        << "it is here already";
    named[0].wasRead(show);
    const auto strangers = vela::make<HYProtocolRenderer>(installed), own = vela::make<HYProtocolRenderer>(installed);
    strangers->setInputValuesWithPropertyList(stored);
    for (int i = 0; i < 20; ++i, std::this_thread::sleep_for(std::chrono::milliseconds(10)))
        ASSERT_FALSE(isAsked(*strangers, "/strangers"));
    own->setValue(server.url("/own"), "Address");
    EXPECT_TRUE(spinUntil([&] { return isAsked(*own, "/own"); }));
    EXPECT_EQ(Reach::heldBackIn(*show), named);
    Reach::allow(named);
    EXPECT_TRUE(spinUntil([&] { return isAsked(*strangers, "/strangers"); }));
}

// Those on air ask in each frame whether they may use accounts.
TEST_F(Templates, NobodyWaitsForACompositionThatIsBeingRead) {
    static Semaphore isBeingRead, mayGoOn;
    static const bool isAdded = PatchRegistry::shared().add({"SlowToMake", "", "For tests."}, [] {
        isBeingRead.give();
        mayGoOn.take();
        return PatchRegistry::shared().make("QCSplitter");
    });
    ASSERT_TRUE(isAdded);
    const QVariantMap slow = patch("SlowToMake", "port", QVariantMap{{"type", "number"}}),
                      published{{"node", "SlowToMake"}, {"port", "input"}, {"key", "x"}},
                      macro{{"nodes", QVariantList{slow}}, {"publishedInputPorts", QVariantList{published}}};
    const QString path = folder.filePath("new.qtz");
    ASSERT_TRUE(
        writePropertyListFile(path, QVariantMap{{"rootPatch", QVariantMap{{"class", "Macro"}, {"state", macro}}}}));
    const auto onAir = make("on air", 1.0), opened = read(path);
    ASSERT_TRUE(onAir && opened);
    CompositionReach::of(*onAir);

    const auto reading = std::async(std::launch::async, [&] { CompositionReach::of(*opened); });
    ASSERT_TRUE(isBeingRead.takeWithin(std::chrono::seconds(20)));
    const auto frame = std::async(std::launch::async, [&] { CompositionReach::of(*onAir); });
    EXPECT_EQ(frame.wait_for(std::chrono::seconds(5)), std::future_status::ready);
    mayGoOn.give();
}

// A composition that is installed meanwhile may be newer.
TEST_F(Templates, AReplacedCompositionIsStillSavedWithItsShow) {
    auto repository = vela::make<HYCompositionRepository>();
    const auto used = make("x", 1.0), changed = make("x", 1.1);
    repository->addTemplate(used);
    repository->addTemplate(changed);
    const QStringList former(used->identifier()), both{used->identifier(), changed->identifier()};
    for (const QStringList& needed : {former, both}) {
        const auto entries = repository->propertyListRepresentation(needed, folder.path());
        ASSERT_TRUE(entries);
        ASSERT_EQ(entries->size(), 1);
        const QVariantMap entry = entries->first().toMap();
        EXPECT_EQ(entry["version"], 1.1) << "the show is opened with it here, too";
        EXPECT_TRUE(QFile::exists(folder.filePath(entry["filename"].toString())));
    }
}

TEST_F(Templates, ADocumentReachesNoFileOutsideItsFolder) {
    write("outside.qtz", {{"name", "Outside"}});
    write("Package/inside.qtz", {{"name", "Inside"}});
    const QString package = folder.filePath("Package");
    ASSERT_TRUE(QFile::link(folder.filePath("outside.qtz"), package + "/link.qtz"));
    auto repository = vela::make<HYCompositionRepository>();
    QVariantList entries{5};
    for (const QString name : {"../outside.qtz", "", ".", "..", "link.qtz", "missing.qtz", "inside.qtz"})
        entries.append(QVariantMap{{"compositionIdentifier", "from " + name}, {"version", 1.0}, {"filename", name}});
    entries.append(QVariantMap{{"filename", folder.filePath("outside.qtz")}});
    const auto show = vela::make<Show>();
    repository->addCompositionTemplates(entries, package, show);
    ASSERT_EQ(repository->templatesBroughtBy(show).size(), 1);
    EXPECT_EQ(repository->templatesBroughtBy(show).first()->name(), "Inside");
}

TEST_F(Templates, AreSearchedWithoutCaseAndAccents) {
    auto repository = vela::make<HYCompositionRepository>();
    repository->addTemplateAtURL({});
    for (const auto& [name, category] : {std::pair("Café", "Places"), {"Scores", "Sports"}, {"Probe", "Debug"}})
        repository->addTemplate(read(write("t.qtz", {{"name", name}, {"category", category}})));
    const auto& list = *repository->templatesController();
    const auto shown = [&] {
        QStringList names;
        for (const auto& entry : list.arrangedObjects()) names.append(entry->valueForKey("name").toString());
        return names.join(' ');
    };
    auto& controller = *repository->templatesController();
    controller.filterString = QString();
    EXPECT_EQ(shown(), "Café Scores");
    controller.filterString = QStringLiteral("CAFE");
    EXPECT_EQ(shown(), "Café");
    EXPECT_EQ(controller.selectionIndex(), 0);
    controller.filterString = QStringLiteral("sport");
    EXPECT_EQ(shown(), "Scores");
    controller.alwaysIncludedNames = QStringList("café");
    controller.filterString = QStringLiteral("nothing like it");
    EXPECT_EQ(shown(), "Café");
}

TEST_F(Templates, TellRemoteControlOfTheirInputs) {
    const auto known =
        read(write("api.qtz",
                   {{"inputParameters", QVariantMap{{"size", 5.0}, {"logo", QByteArray("png")}}},
                    {"portAttributes", QVariantMap{{"kind", QVariantMap{{"menu", QVariantList{"A", "B"}}}}}},
                    {"hy_UnitLabel_size", "px"}},
                   {{"hyIn_Reset", "boolean"}, {"size"}, {"kind", "index"}, {"logo", "image"}}));
    const QVariantList inputs = known->apiParameterDescriptions();
    ASSERT_EQ(inputs.size(), 3);
    EXPECT_EQ(inputs[0].toMap()["type"], "number");
    EXPECT_EQ(inputs[0].toMap()["default-value"], 5.0);
    EXPECT_EQ(inputs[0].toMap()["value-unit"], "px");
    EXPECT_EQ(inputs[1].toMap()["type"], "enum");
    EXPECT_EQ(inputs[1].toMap()["value-list"], (QVariantList{"A", "B"}));
    EXPECT_FALSE(inputs[2].toMap().contains("default-value"));

    for (int time = 0; time < 2; ++time) known->setIsUserFavorite(true);
    const auto favorites = [] { return UserDefaults::standard().value(HYLayerTemplatesUserFavorites).toList(); };
    EXPECT_EQ(favorites().count(known->compositionIdentifier()), 1);
    known->setIsUserFavorite(false);
    EXPECT_FALSE(favorites().contains(known->compositionIdentifier()));
}

TEST_F(Templates, FiltersAreImportedAndStay) {
    const HYFilterTemplateRepository::Places places{{folder.filePath("System")},
                                                    {folder.filePath("Bundled"), folder.filePath("Imports")},
                                                    folder.filePath("Imports")};
    write("System/zoom.qtz", filter("zoom", "Zoom"));
    write("System/arc.qtz", filter("arc", "Arc"));
    write("Bundled/blur.qtz", filter("blur", "Blur"));
    write("Bundled/layer.qtz", {{"name", "No filter"}});
    const auto load = [&] {
        auto repository = vela::make<HYFilterTemplateRepository>(places);
        EXPECT_TRUE(spinUntil(
            [&] { return repository->templatesLoaded() && repository->templatesController()->content.size() >= 3; }));
        return repository;
    };
    auto repository = load();
    const auto import = [&](const QString& path) {
        std::atomic<int> result = -1; // 0 no filter, 1 a filter, 2 an error
        repository->importFilter(QUrl::fromLocalFile(path),
                                 [&](const Ref<HYFilterTemplate>& imported, const Error& error) {
                                     result = error ? 2 : imported ? 1 : 0;
                                 });
        EXPECT_TRUE(spinUntil([&] { return result >= 0; }));
        return result.load();
    };
    const QString alpha = write("alpha.hyfilter", filter("alpha", "Alpha"));
    const QString installed = places.imports + "/alpha.hyfilter";
    EXPECT_EQ(import(alpha), 1);
    EXPECT_EQ(import(installed), 1); // itself
    EXPECT_EQ(*readFile(installed), *readFile(alpha));
    write("alpha.hyfilter", filter("alpha", "Alpha", 1.5));
    EXPECT_EQ(import(alpha), 1); // over the earlier one
    EXPECT_EQ(repository->templateForCompositionIdentifier("alpha")->version(), 1.5);
    const QString edited = write("edited.hyfilter", filter("alpha", "Alpha at last", 1.5));
    EXPECT_EQ(import(edited), 1);
    EXPECT_EQ(repository->templateForCompositionIdentifier("alpha")->name(), "Alpha at last");
    EXPECT_EQ(import(write("other.qtz", {})), 0);
    EXPECT_EQ(import(folder.filePath("missing.qtz")), 2);

    repository = load(); // the next start
    ASSERT_TRUE(spinUntil([&] { return repository->templatesController()->arrangedObjects.size() == 4; }));
    QList<Ref<HYFilterTemplate>> filters;
    for (const auto& entry : repository->templatesController()->arrangedObjects())
        filters.append(std::dynamic_pointer_cast<HYFilterTemplate>(entry));
    QString chosen;
    const auto menu = HYFilterTemplateMenuFactory::menu(filters, [&](const auto& filter) { chosen = filter->name(); });
    QStringList titles;
    for (const QAction* action : menu->actions()) titles.append(action->isSeparator() ? "-" : action->text());
    EXPECT_EQ(titles.join(' '), "Alpha at last Blur - Arc Zoom");
    menu->items().at(1)->perform();
    EXPECT_EQ(chosen, "Blur");

    // A document takes its filters along.
    const QString document = folder.filePath("Show.hyshow");
    const auto entries = repository->propertyListRepresentationWithSavingDependencies(
        {{"filterTemplates", QStringList(filters[0]->identifier())}}, document);
    ASSERT_TRUE(entries);
    ASSERT_EQ(entries->size(), 1);
    auto elsewhere = vela::make<HYFilterTemplateRepository>(HYFilterTemplateRepository::Places{});
    const auto show = vela::make<Show>();
    elsewhere->addCompositionTemplatesFromPropertyList(*entries, document, show);
    EXPECT_EQ(elsewhere->templateForShow(show, "alpha", 1.5)->name(), "Alpha at last");
}
