#include "app/core/sources/templates/HYSourceTemplatesRepository.h"

#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/rendering/templates/HYProtocolCompositionTemplate.h"
#include "app/core/sources/SourceKind.h"
#include "app/core/sources/templates/HYAnimationTemplateRepository.h"
#include "platform/data/Bundle.h"
#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/MainThread.h"

namespace vela {

namespace {

using Role = HYSourceTemplate::Role;

const QString topCategory = QStringLiteral("Top"), otherCategory = QStringLiteral("Other Source");
constexpr qint64 orderOfUnknownCategories = 100; // and up, each its own

Ref<HYSourceTemplate> groupTemplate() {
    return HYSourceTemplate::withRecord({.className = "HYSourceGroupTemplate",
                                         .name = "Source Group",
                                         .categoryKey = topCategory,
                                         .order = 10,
                                         .iconType = HYImageSourceGroupType,
                                         .helpText = "Combine sources into groups to keep them organized."},
                                        Role::NewGroup);
}

Ref<HYSourceTemplate> addMediaTemplate(const QString& className, const QString& name, int order, const QString& icon,
                                       const QString& otherWords) {
    return HYSourceTemplate::withRecord(
        {.className = className,
         .name = name,
         .categoryKey = "Media Source",
         .order = order,
         .iconType = icon,
         .helpText = "Click to choose media files like images or videos as sources, or drag them into the Sources "
                     "column.",
         .otherWords = otherWords,
         .helpTopic = "HYHTSourcesAddMediaFile"},
        Role::AddMedia);
}

Ref<HYSourceTemplate> headerTemplate(const SourceTemplateCategory& category) {
    return HYSourceTemplate::withRecord({.className = "HYRepositoryCategoryTemplate",
                                         .name = category.displayName,
                                         .categoryKey = category.categoryKey,
                                         .order = -999},
                                        Role::CategoryHeader);
}

const SourceTemplateCategory* categoryWithKey(const QList<SourceTemplateCategory>& categories, const QString& key) {
    const auto found = std::ranges::find(categories, key, &SourceTemplateCategory::categoryKey);
    return found == categories.end() ? nullptr : &*found;
}

} // namespace

HYSourceTemplatesRepository& HYSourceTemplatesRepository::sharedSourceTemplatesRepository() {
    static const auto* shared = new auto(
        make<HYSourceTemplatesRepository>(refOf(&HYAnimationTemplateRepository::sharedAnimationTemplateRepository())));
    return **shared;
}

const QList<SourceTemplateCategory>& HYSourceTemplatesRepository::standardSourceCategories() {
    static const auto categories = [] {
        QList<SourceTemplateCategory> list{{topCategory, "", 1}};
        const auto add = [&](const QString& key, qint64 order) {
            list.append({key, Bundle::main().localizedString(key + u's'), order});
        };
        for (const char* key : {"Local Source", "Audio Source", "Screen Source", "Media Source", "Remote Source",
                                "Graphics Source", "Data Source", "Pattern Generator", "Testing Source"})
            add(key, list.size() + 1);
        add(otherCategory, 9999);
        return list;
    }();
    return categories;
}

HYSourceTemplatesRepository::HYSourceTemplatesRepository(Ref<HYCompositionRepository> animations)
    : animations_(std::move(animations)) {}

void HYSourceTemplatesRepository::setup() {
    sourceTemplatesArrayController->setSortKeys({{"sortOrderForCategory"}, {"sortOrderWithinCategory"}, {"name"}});

    const auto reload = [weak = weakOf(this)](const auto&) {
        dispatch_async_to_main_if_needed([weak] {
            if (const auto self = weak.lock()) self->loadSourceTemplates();
        });
    };
    for (const char* name : {"HYDeviceManagerDidAddDevice", "HYDeviceManagerDidRemoveDevice",
                             "NMAccountsNembaAccountDidChangeNotification"})
        observers_.push_back(NotificationCenter::shared().observe(name, reload));
    observers_.push_back(UserDefaults::standard().observe(this, "FFmpegExecutablePath", reload));
    observers_.push_back( // a package that was downloaded changes its template in place
        NotificationCenter::shared().observe(HYCompositionTemplateDidUpdateCompositionNotification, reload));
    observers_.push_back(animations_->templatesController()->content.observe(this, reload));
    loadSourceTemplates();
}

void HYSourceTemplatesRepository::loadSourceTemplates() {
    ListController::Objects templates;
    const auto add = [&](const Ref<HYSourceTemplate>& added) {
        added->sortOrderForCategory = sortOrderOfCategory(added->categoryKey());
        templates.append(added);
    };

    categories_.clear();
    add(groupTemplate());
    add(addMediaTemplate("HYAddMediaSourceTemplate", "Video File…", 10, HYAddVideoType,
                         "film movie clip intro countdown music song audio sound mp4 mp3"));
    add(addMediaTemplate("HYAddStillImageSourceTemplate", "Still Image File…", 20, HYAddMediaType,
                         "picture photo logo graphic slide background jpg png"));
    for (const SourceTemplateRecord& record : SourceKind::allTemplates())
        if (!record.name.isEmpty()) add(HYSourceTemplate::withRecord(record));
    for (const auto& entry : animations_->templatesController()->content())
        if (const auto animation = std::dynamic_pointer_cast<HYProtocolCompositionTemplate>(entry))
            add(HYSourceTemplate::withAnimationTemplate(animation));
    for (const SourceTemplateCategory& category : sourceCategories())
        if (category.categoryKey != topCategory) add(headerTemplate(category));
    sourceTemplatesArrayController->setContent(templates);
}

// Takes the category into use.
qint64 HYSourceTemplatesRepository::sortOrderOfCategory(const QString& categoryKey) {
    const QString key = categoryKey.isEmpty() ? otherCategory : categoryKey;
    if (const auto* used = categoryWithKey(categories_, key)) return used->sortOrder;
    const auto* standard = categoryWithKey(standardSourceCategories(), key);
    categories_.append(standard ? *standard
                                : SourceTemplateCategory{key, key, orderOfUnknownCategories + categories_.size()});
    return categories_.last().sortOrder;
}

Ref<HYSourceTemplate> HYSourceTemplatesRepository::templateWithTypeIdentifier(const QString& typeIdentifier) const {
    if (typeIdentifier.isEmpty()) return nullptr;
    for (const auto& entry : sourceTemplatesArrayController->content())
        if (auto found = std::static_pointer_cast<HYSourceTemplate>(entry); found->typeIdentifier() == typeIdentifier)
            return found;
    return nullptr;
}

Ref<HYSourceTemplate> HYSourceTemplatesRepository::templateWithPasteboardPropertyList(const QVariant& dragged) const {
    for (const auto& entry : sourceTemplatesArrayController->content())
        if (auto found = std::static_pointer_cast<HYSourceTemplate>(entry);
            found->role == Role::Source && found->pasteboardPropertyList() == dragged)
            return found;
    return nullptr;
}

} // namespace vela
