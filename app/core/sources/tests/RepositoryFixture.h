// A bare show with a repository, and a simple kind of source to fill it with.
#pragma once

#include "app/base/files/HYFileRepository.h"
#include "app/core/rendering/templates/HYFilterTemplateRepository.h"
#include "app/core/show/Show.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/base/SourceFilters.h"
#include "app/core/sources/repository/DocumentSources.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/templates/HYAnimationTemplateRepository.h"
#include "app/core/undo/DocumentUndo.h"
#include "platform/object/NotificationCenter.h"
#include "platform/testing/Testing.h"

#include <gtest/gtest.h>

namespace vela::testing {

class ListedSource : public HYSource {
public:
    using HYSource::HYSource;
    Property<int> kind{this, "kind", int(HYSourceCategory::Video)}, level{this, "level"};
    Property<bool> isParticipant{this, "isParticipant"};
    static inline const Fields fields{{.key = "kind"}, {.key = "level"}};
    static inline std::atomic<long> timesNameWasRead = 0;
    int cleanups = 0;

    HYSourceCategory category() const override { return HYSourceCategory(kind()); }
    HYVideoSourceType type() const override { return HYVideoSourceType::Still; }
    bool isMeetingParticipant() const override { return isParticipant(); }
    QString name() const override {
        ++timesNameWasRead;
        return HYSource::name();
    }
    Result<void> setupWithProperties(const QVariantMap& properties) override {
        if (properties.contains("fails")) return Error::describing("test", 1, "refused");
        return HYSource::setupWithProperties(properties);
    }
    bool isEquivalentToDictionaryRepresentation(const QVariantMap& stored) const override {
        return stored.value("level") == level();
    }
    void cleanup() override {
        ++cleanups;
        HYSource::cleanup();
    }
};

inline std::atomic<bool> isListedSourceEnabled = true;
inline const bool isListedSourceAdded =
    addSourceKind<ListedSource>("ListedSource", "test.listed",
                                {{.className = "ListedTemplate",
                                  .name = "Listed",
                                  .categoryKey = "Of Its Own",
                                  .isEnabled = [] { return isListedSourceEnabled.load(); }},
                                 {.className = "TwinTemplate", .name = "Amid", .categoryKey = "Of Its Twin"},
                                 {.className = "UnfiledTemplate", .name = "Unfiled"}});

class RepositoryTest : public ::testing::Test {
protected:
    static void SetUpTestSuite() {
        ASSERT_TRUE(spinUntil(
            [] {
                return HYAnimationTemplateRepository::sharedAnimationTemplateRepository().templatesLoaded() &&
                       HYFilterTemplateRepository::sharedFilterTemplateRepository().templatesLoaded();
            },
            60000));
    }
    RepositoryTest() { open(); }

    // Opens another show, in place of the one before.
    void open() {
        if (repository) repository->cleanup();
        show = make<Show>();
        show->fileRepository = make<HYFileRepository>();
        repository = show->sourceRepository = make<HYSourceRepository>(show);
        undo = show->undoManager();
        undo->setGroupsByEvent(false);
    }
    // As a document does it.
    QVariantMap saved(QVariantMap dependencies = {}) const {
        repository->determineSavingDependencies(dependencies);
        return {{"sources", repository->propertyListRepresentation(dependencies)},
                {"sourceGroups", repository->groups.dictionaryRepresentationOfStructure()}};
    }
    void read(const QVariantMap& document) const {
        UndoDisabled undoDisabled(show->undo);
        repository->loader.readSources(document["sources"].toList());
        repository->groups.restoreStructureWithDictionaryRepresentations(document["sourceGroups"]);
    }
    void step(const std::function<void()>& change) const {
        undo->beginUndoGrouping();
        change();
        undo->endUndoGrouping();
    }

    // Makes a source whose identifier is its name.
    Ref<ListedSource> newSource(const QString& name, int category = 10) const {
        auto source = make<ListedSource>(show);
        source->setIdentifier(name);
        source->setName(name);
        source->kind = category;
        return source;
    }
    Ref<ListedSource> add(const QString& name, int category = 10) const {
        UndoDisabled undoDisabled(show->undo);
        auto source = newSource(name, category);
        repository->insertSource(source);
        return source;
    }
    Ref<HYSource> find(const QString& identifier) const { return repository->sourceForIdentifier(identifier); }
    static QVariantMap stored(const QString& identifier, const QVariantMap& more = {}) {
        QVariantMap dictionary{{"class", "ListedSource"}, {"identifier", identifier}, {"name", identifier}};
        dictionary.insert(more);
        return dictionary;
    }
    static Ref<HYFilter> addMask(HYSource& source) {
        return source.filterChain().addNewFilterFromTemplate(
            HYFilterTemplateRepository::sharedFilterTemplateRepository().templateForCompositionIdentifier(
                "com.nemba.velacast.filter.mask"));
    }

    HYSourceGroup group(int index) const { return repository->groups.sourceGroups().at(index); }
    // "Video(a b) Audio(c)"
    std::string outline() const {
        QStringList groups;
        for (const HYSourceGroup& each : repository->groups.sourceGroups()) {
            QStringList names;
            for (const auto& source : each.sources) names.append(source->name());
            groups.append(each.groupItem->name() + '(' + names.join(' ') + ')');
        }
        return groups.join(' ').toStdString();
    }
    // From now on `heard` gets these notifications of the repository, by their short names.
    void listen(const QStringList& names) {
        for (const QString& name : names)
            tokens.push_back(NotificationCenter::shared().observe(
                repository.get(), "HYSourceRepository" + name, repository.get(),
                [this, name](Notification&) { heard.push_back(name.toStdString()); }));
    }

    Ref<Show> show;
    Ref<HYSourceRepository> repository;
    Ref<HYUndoManager> undo;
    std::vector<std::string> heard;
    std::vector<Token> tokens;
};

} // namespace vela::testing
