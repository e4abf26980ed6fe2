#include "app/core/layers/tests/LayersTest.h"
#include "platform/data/Files.h"
#include "platform/ui/Alert.h"

#include <QDir>

namespace vela::testing {

class LayerTemplates : public ::testing::Test {
protected:
    QUrl write(const QString& name, const QVariantMap& attributes, const QString& input = "x") {
        QDir().mkpath(QFileInfo(folder.filePath(name)).path());
        EXPECT_TRUE(writePropertyListFile(folder.filePath(name), compositionDictionary({{input}}, attributes)));
        return QUrl::fromLocalFile(folder.filePath(name));
    }
    void load() {
        const QString imports = folder.filePath("imports");
        repository = make<HYLayerTemplateRepository>(
            HYLayerTemplateRepository::Places{{folder.filePath("own"), imports}, imports});
        ASSERT_TRUE(spinUntil([&] {
            return repository->templatesLoaded() && repository->templatesController()->content.contains(
                                                        HYLayerTemplate::importLayersFromDiskLayerTemplate());
        }));
    }
    Result<Ref<HYLayerTemplate>> import(const QUrl& url) {
        std::optional<Result<Ref<HYLayerTemplate>>> result;
        repository->importLayer(url, [&](const Ref<HYLayerTemplate>& imported, const Error& error) {
            result = error ? Result<Ref<HYLayerTemplate>>(error) : imported;
        });
        EXPECT_TRUE(spinUntil([&] { return result.has_value(); }));
        return *result;
    }
    QString listed() {
        repository->updateCategoryHeadlines();
        QStringList names;
        for (const auto& entry : repository->templatesController()->arrangedObjects())
            names << (entry->valueForKey("isCategoryHeadline").toBool() ? "#" : "") +
                         entry->valueForKey("name").toString();
        return names.join('|');
    }

    QTemporaryDir folder;
    Ref<HYLayerTemplateRepository> repository;
};

TEST_F(LayerTemplates, AreListedUnderHeadings) {
    for (const QString name : {"Text Crawl", "Text", "Audio Meter", "Graphics Logo", "Yoga B", "Xmas C", "Yoga A"})
        write("own/" + name + ".qtz",
              {{"category", name.section(' ', 0, 0)},
               {"hy_LayerIdentifier", "com.nemba.marbeck.layer." + name.section(' ', -1).toLower()}});
    load();
    const QString others = "|#Xmas|C|#Yoga|A|B"; // of nobody's list
    const QString actions = "|#|Create Custom Layer…|Import Layers from Disk…";
    EXPECT_EQ(listed(), "#Favorites|Graphics Logo|#Audio|Audio Meter|#Text|Crawl|Text" + others + actions);
    const auto logo = repository->layerTemplate("com.nemba.marbeck.layer.logo");
    logo->isFavorited = false;
    logo->updateName();
    EXPECT_EQ(listed(), "#Audio|Audio Meter|#Text|Crawl|Text|#Graphics|Logo" + others + actions);
}

TEST_F(LayerTemplates, ImportCompletesAFileAndDestroysNoOther) {
    load();
    const auto first = import(write("a/Ticker.hylayer", {{"description", "<p>"}})).valueOr(nullptr);
    ASSERT_TRUE(first);
    EXPECT_EQ(first->compositionIdentifier(), "Ticker.hylayer");
    EXPECT_EQ(first->categoryArray(), QStringList{"User"});
    EXPECT_TRUE(first->isConformingToLayerProtocol());
    EXPECT_FALSE(first->rootValueForKey("hy_Tagline").isValid());
    EXPECT_TRUE(import(write("a/Ticker.hylayer", {{"name", "Edited"}})));
    EXPECT_EQ(repository->layerTemplate("Ticker.hylayer")->name(), "Edited");
    EXPECT_TRUE(import(write("b/Ticker.hylayer", {{"hy_LayerIdentifier", "other"}})));
    EXPECT_TRUE(import(write("c/Ticker.hylayer", {{"hy_LayerVersion", 2.0}})));
    ASSERT_TRUE(writeFileAtomically(folder.filePath("bad.qtz"), "junk"));
    EXPECT_FALSE(import(QUrl::fromLocalFile(folder.filePath("bad.qtz"))));

    EXPECT_EQ(QDir(folder.filePath("imports")).entryList(QDir::Files).size(), 3);
    load();
    EXPECT_TRUE(repository->layerTemplate("Ticker.hylayer", 1) && repository->layerTemplate("Ticker.hylayer", 2) &&
                repository->layerTemplate("other"));
}

// Browsers number what they download again.
TEST_F(LayerTemplates, AnImportTakesThePlaceOfTheEarlierOneWhateverItsFileIsCalled) {
    load();
    const std::pair<QString, double> imports[] = {{"Ticker", 1.2}, {"Ticker (1)", 1.2}, {"Last", 1.5}};
    for (const auto& [file, version] : imports) {
        const QString name = QStringLiteral("%1 %2").arg(file).arg(version);
        EXPECT_TRUE(import(write("mail/" + file + ".hylayer",
                                 {{"hy_LayerIdentifier", "ticker"}, {"hy_LayerVersion", version}, {"name", name}})));
        EXPECT_EQ(repository->layerTemplate("ticker")->name(), name);
        EXPECT_EQ(QDir(folder.filePath("imports")).entryList(QDir::Files).size(), 1);
    }
    EXPECT_TRUE(import(write("older/Ticker.hylayer", {{"hy_LayerIdentifier", "ticker"}, {"hy_LayerVersion", 1.3}})));
    load();
    EXPECT_EQ(repository->layerTemplate("ticker")->name(), "Last 1.5") << "shows may need the newer one";
}

TEST_F(LayerTemplates, ImportsTakeThePlaceOfNothingThatIsShipped) {
    write("own/third.qtz", {{"hy_LayerIdentifier", "com.nemba.third"}, {"hy_LayerVersion", 1.2}, {"name", "Shipped"}});
    for (const double version : {1.9, 2.0}) // as an earlier import has left it
        write(QStringLiteral("imports/old%1.hylayer").arg(version),
              {{"hy_LayerIdentifier", "com.nemba.third"}, {"hy_LayerVersion", version}, {"name", "Stranger"}});
    load();
    const auto known = [&] { return repository->layerTemplate("com.nemba.third")->name(); };
    EXPECT_EQ(known(), "Shipped");
    const auto gold =
        import(write("mail/Gold.hylayer", {{"hy_LayerIdentifier", "com.nemba.third"}, {"hy_LayerVersion", 1.9}}))
            .valueOr(nullptr);
    ASSERT_TRUE(gold);
    EXPECT_EQ(gold->compositionIdentifier(), "Gold.hylayer");
    EXPECT_EQ(known(), "Shipped");
}

TEST_F(LayerTemplates, ImportsAskBeforeTheyReplaceAnother) {
    load();
    QStringList questions;
    int answer = Alert::SecondButton;
    const auto before = Alert::setAnswerer([&](Alert& alert) {
        questions.append(alert.messageText + ' ' + alert.informativeText);
        return alert.buttons.size() > 1 ? answer : Alert::FirstButton;
    });
    const auto open = [&](const QUrl& url, int alerts) {
        questions.clear();
        repository->importLayerWithAlertConfirmation(url);
        EXPECT_TRUE(spinUntil([&] { return questions.size() == alerts; })) << questions.join('|').toStdString();
    };
    const auto name = [&] { return repository->layerTemplate("ticker")->name(); };
    open(write("a/Ticker.hylayer", {{"hy_LayerIdentifier", "ticker"}, {"name", "Mine"}}), 1); // it tells that it is in
    const QUrl other = write("b/Ticker 2.hylayer",
                             {{"hy_LayerIdentifier", "ticker"}, {"hy_LayerVersion", 1.5}, {"name", "Theirs"}}, "y");
    open(write("c/Hidden.hylayer", {{"hy_LayerIdentifier", "ticker"}, {"hy_FilterIdentifier", "z"}}, "y"), 1);
    open(other, 1);
    EXPECT_TRUE(questions.first().contains("\"Mine\"")) << questions.first().toStdString();
    EXPECT_EQ(name(), "Mine");
    answer = Alert::FirstButton;
    open(other, 2);
    EXPECT_EQ(name(), "Theirs");
    Alert::setAnswerer(before);
}

TEST_F(LayerTemplates, TravelAsFilesAndInsideShows) {
    write("own/a.qtz", {{"hy_LayerIdentifier", "com.nemba.a"}, {"hy_LayerVersion", 2.5}});
    load();
    const auto original = repository->layerTemplate("com.nemba.a");
    const QUrl file = QUrl::fromLocalFile(folder.filePath("out.hylayer"));
    repository->exportLayer(original, file, [](const Result<void>& result) { EXPECT_TRUE(result); });
    const auto exported = *import(file);
    EXPECT_TRUE(exported->compositionIdentifier().startsWith("a."));
    EXPECT_EQ(exported->version(), 1);

    const auto entries = repository->propertyListRepresentationWithSavingDependencies(
        {{"layerTemplates", QStringList{original->identifier()}}}, folder.filePath("show"));
    write("own/a.qtz", {{"hy_LayerIdentifier", "com.nemba.a"}, {"hy_LayerVersion", 2.3}});
    load();
    EXPECT_FALSE(repository->layerTemplate("com.nemba.a", 2.5));
    const auto show = make<Show>();
    repository->addCompositionTemplatesFromPropertyList(*entries, folder.filePath("show"), show);
    EXPECT_TRUE(repository->layerTemplateForShow(show, "com.nemba.a", 2.5));
    EXPECT_FALSE(repository->layerTemplate("com.nemba.a", 2.5));
}

} // namespace vela::testing
