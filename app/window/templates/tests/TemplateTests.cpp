#include "TemplateFolders.h"
#include "app/core/show/HYShowSettings.h"
#include "app/window/templates/HYDocumentTemplateViewModel.h"
#include "app/window/templates/HYUrlContentDownloader.h"
#include "app/window/templates/TemplateFiles.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/SilentVolume.h"
#include "platform/testing/Testing.h"

#include <QTemporaryDir>

namespace vela::testing {
namespace {

using Manager = HYDocumentTemplateManager;
using Category = HYDocumentTemplateCategorie;

struct Templates : ::testing::Test {
    const QTemporaryDir elsewhere;
    void TearDown() override { removeOwnTemplates(); }

    static QStringList listed(Category category) {
        HYDocumentTemplateViewModel model;
        model.updateTemplates();
        QStringList names;
        for (const auto& segment : model.sectionsAttributes().at(category)) names += segment->fileURL.fileName();
        return names;
    }
    static Error import(const QString& path, Manager::NameTaken nameTaken) {
        std::optional<Error> error;
        Manager::importTemplate(QUrl::fromLocalFile(path), nameTaken, [&](auto& copy) { error = copy.error(); });
        if (!spinUntil([&] { return error.has_value(); }, 60000)) qFatal("The import did not end.");
        return *error;
    }
};

TEST_F(Templates, ListsThoseThatCanBeRead) {
    EXPECT_EQ(listed(Category::userDefined), QStringList());
    for (const char* name : {"beta.hytemplate", "Zulu.hyshow", "Loud.HYTEMPLATE", "within/Deep.hytemplate"})
        writeTemplate(ownTemplate(name));
    QFile::link(writeTemplate(elsewhere.filePath("Target.hyshow")).toLocalFile(), ownTemplate("Link.hytemplate"));
    QFile::link(elsewhere.filePath("gone"), ownTemplate("Dangling.hytemplate"));
    QFile::link(ownTemplate(), ownTemplate("circle"));
    writeTemplate(ownTemplate("Damaged.hytemplate"));
    ASSERT_TRUE(writeFileAtomically(ownTemplate("Damaged.hytemplate/Document.plist"), "bplist00\xff\xff"));

    EXPECT_EQ(listed(Category::userDefined),
              QStringList({"Deep.hytemplate", "Link.hytemplate", "Zulu.hyshow", "beta.hytemplate"}));
    EXPECT_EQ(listed(Category::quickstart), QStringList({"Blank.hyshow", "Interview.hyshow", "Presentation.hyshow"}));
}

TEST_F(Templates, AListOfThoseOnASlowDiskComesToRest) {
    const SilentVolume share({"--read-rate=40k"});
    if (!share.isMounted()) GTEST_SKIP() << "no such volumes here";
    for (const char* name : {"Far.hytemplate", "Out.hytemplate"}) {
        writeTemplate(share.nearPath(name), {{"description", QString(8000, u'x')}});
        QFile::link(share.path(name), ownTemplate(name));
    }
    int changes = 0, lists = 0;
    const Token token = NotificationCenter::shared().observe(HYTemplateRepositoryTemplatesChangedNotification,
                                                             [&](Notification&) { ++changes; });
    QStringList names = listed(Category::userDefined);
    const auto isWhole = [&] { // as in the window, which lists them anew at each change
        for (; lists < changes; ++lists) names = listed(Category::userDefined);
        return names.size() == 2;
    };
    ASSERT_TRUE(spinUntil(isWhole, 60000));
    const int enough = lists + 5; // for what was asked before
    EXPECT_FALSE(spinUntil([&] { return isWhole(), lists > enough; }, 4000));
    EXPECT_EQ(names.size(), 2);
}

TEST_F(Templates, MetadataThatIsWrongIsSkippedKeyByKey) {
    const auto segment = HYShowSettingsDocumentSegment::withURL(
        writeTemplate(elsewhere.filePath("Odd.hytemplate"),
                      {{"description", 3}, {"browserCategory", 7}, {"browserSortorder", 4}, {"requirement", "Twitch"}},
                      {{"width", 640}}));
    ASSERT_TRUE(segment);
    EXPECT_EQ((*segment)->documentDescription, "");
    EXPECT_FALSE((*segment)->browserCategory);
    EXPECT_EQ((*segment)->browserSortorder, 4);
    EXPECT_EQ((*segment)->showSettings->width(), 640);
    EXPECT_EQ((*segment)->requirement.value_or(Error()).localizedDescription(), "Twitch Account Required");
}

TEST_F(Templates, AnImportLeavesTheOldTemplateOfThatName) {
    const QString own = ownTemplate("News.hytemplate"), other = elsewhere.filePath("News.hytemplate");
    writeTemplate(own, {{"description", "old"}});
    EXPECT_TRUE(import(other, Manager::NameTaken::Number)) << "missing";
    QFile::link(own, other);
    EXPECT_TRUE(import(other, Manager::NameTaken::Number).localizedDescription().startsWith("Could not re-import"));
    QFile::remove(other);
    QDir().mkpath(other);
    EXPECT_TRUE(import(other, Manager::NameTaken::Number)) << "damaged";
    writeTemplate(other, {{"description", "new"}});
    EXPECT_TRUE(import(other, Manager::NameTaken::Refuse));
    EXPECT_EQ(descriptionOf(own), "old");

    EXPECT_FALSE(import(other, Manager::NameTaken::Number));
    EXPECT_EQ(descriptionOf(own), "old");
    EXPECT_EQ(descriptionOf(ownTemplate("News 2.hytemplate")), "new");
    EXPECT_EQ(descriptionOf(other), "new");
}

TEST_F(Templates, RenamingStaysInTheFolderAndOverwritesNothing) {
    const QUrl url = writeTemplate(ownTemplate("Show 1.0.hytemplate"));
    writeTemplate(ownTemplate("Taken.0.hytemplate"));
    for (const char* name : {"", " ", "..", "../Out", "a/b", ".hidden", "Taken.0"})
        EXPECT_FALSE(renameTemplate(url, name)) << name;
    EXPECT_EQ(templateName(url), "Show 1.0");
    EXPECT_TRUE(renameTemplate(url, "Show 1.0"));
    EXPECT_TRUE(renameTemplate(url, "News 19.45"));
    EXPECT_EQ(listed(Category::userDefined), QStringList({"News 19.45.hytemplate", "Taken.0.hytemplate"}));
}

TEST_F(Templates, WhatCannotBeFetchedComesWithAdvice) {
    const QUrl there = writeTemplate(elsewhere.filePath("There.hytemplate"));
    for (const QUrl& url : {there, QUrl::fromLocalFile(elsewhere.filePath("Gone.hytemplate"))}) {
        std::optional<Error> error;
        HYUrlContentDownloader::downloadUbiquitiousItem(url, [&](auto& result) { error = result.error(); });
        ASSERT_TRUE(spinUntil([&] { return error.has_value(); }, 60000));
        EXPECT_EQ(error->localizedDescription().contains("Download the file manually"), url != there);
    }
}

} // namespace
} // namespace vela::testing
