#include "app/core/sources/SourceKind.h"

#include "app/core/sources/HYSource.h"

namespace vela {

namespace {

struct Kinds {
    static Kinds& shared() {
        static Kinds& kinds = *new Kinds; // sources may outlive the statics
        return kinds;
    }

    std::mutex mutex;
    std::map<std::type_index, SourceKind> byType;
    QList<SourceTemplateRecord> templates;
};

} // namespace

Ref<HYSource> SourceTemplateRecord::instantiate(const Ref<Show>& show, quint64 sourceNumber) const {
    const auto source = kind ? SourceClasses::shared().make(kind->className, show) : nullptr;
    if (!source) return nullptr;
    source->sourceNumber = sourceNumber;
    source->setupAsNewSource();
    if (prepare) prepare(*source);
    return source;
}

bool SourceKind::add(std::type_index type, SourceKind kind, std::initializer_list<SourceTemplateRecord> templates) {
    Kinds& kinds = Kinds::shared();
    std::lock_guard lock(kinds.mutex);
    const auto [entry, isNew] = kinds.byType.try_emplace(type, std::move(kind));
    for (SourceTemplateRecord record : templates) {
        record.kind = &entry->second;
        kinds.templates.append(std::move(record));
    }
    return isNew;
}

const SourceKind* SourceKind::named(const QString& className) {
    Kinds& kinds = Kinds::shared();
    std::lock_guard lock(kinds.mutex);
    for (const auto& [type, kind] : kinds.byType)
        if (kind.className == className) return &kind;
    return nullptr;
}

const SourceKind& SourceKind::of(const HYSource& source) {
    static const SourceKind unknown{{},
                                    QStringLiteral("__type_identifier_not_set__"),
                                    &HYSource::fields,
                                    &HYSource::addSourceParameterDescriptions};
    Kinds& kinds = Kinds::shared();
    std::lock_guard lock(kinds.mutex);
    const auto found = kinds.byType.find(typeid(source));
    return found == kinds.byType.end() ? unknown : found->second;
}

QString SourceKind::classNameOf(const HYSource& source) {
    const QString& known = of(source).className;
    return known.isEmpty() ? source.className() : known;
}

QList<SourceTemplateRecord> SourceKind::allTemplates() {
    Kinds& kinds = Kinds::shared();
    std::lock_guard lock(kinds.mutex);
    return kinds.templates;
}

QVariantList SourceKind::apiParameterDescriptions() const {
    QVariantList descriptions;
    addParameterDescriptions(descriptions);
    if (fields->begin() == fields->end()) return descriptions;
    const auto fresh = SourceClasses::shared().make(className, nullptr); // tells types and defaults
    descriptions += fields->parameterDescriptions(fresh.get());
    if (fresh) fresh->cleanup();
    return descriptions;
}

} // namespace vela
