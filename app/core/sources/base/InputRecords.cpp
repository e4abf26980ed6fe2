#include "app/core/sources/base/InputRecords.h"

#include "app/base/files/HYFileReference.h"
#include "app/base/files/HYFileRepository.h"
#include "app/core/rendering/templates/SavingDependencies.h"
#include "app/core/show/Show.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"

namespace vela {

namespace {

class MissingSource : public RenderedSource {
public:
    explicit MissingSource(const QString& identifier) : identifier_(identifier) {}
    QString identifier() const override { return identifier_; }
    QString name() const override { return {}; } // so what was named after the source stays so
    QVariantMap data() const override { return placeholderData; }
    void activateForRenderingTarget(HYRenderingTarget) override {}
    void deactivateForRenderingTarget(HYRenderingTarget) override {}

private:
    const QString identifier_;
};

// One for each identifier, kept for good: undo knows the sources of inputs weakly.
Ref<RenderedSource> missingSource(const QString& identifier) {
    static std::mutex mutex;
    static auto& known = *new QHash<QString, Ref<RenderedSource>>;
    std::lock_guard lock(mutex);
    auto& source = known[identifier];
    if (!source) source = std::make_shared<MissingSource>(identifier);
    return source;
}

} // namespace

QString storedSource(const HYProtocolRenderer& renderer, const QString& inputKey) {
    return storedSource(renderer, inputKey, renderer.sourceForInputKey(inputKey));
}

QString storedSource(const HYProtocolRenderer& renderer, const QString& inputKey, const Ref<RenderedSource>& source) {
    if (!source) return {};
    // What a template brings along for all shows has another identifier after each launch.
    const auto* whole = dynamic_cast<const HYSource*>(source.get());
    const bool isMadeAnew = whole && whole->isLayerProvided() && !whole->show();
    const bool isDefault = isMadeAnew || source == renderer.defaultSourceForInputKey(inputKey);
    return isDefault ? HYVideoSourceInputKeyDefaultValue : source->identifier();
}

QVariantMap storedSources(const HYProtocolRenderer& renderer) {
    QVariantMap stored;
    for (const QString& key : renderer.ports().sourceInputKeys)
        if (const QString source = storedSource(renderer, key); !source.isEmpty()) stored.insert(key, source);
    return stored;
}

void restoreSource(HYProtocolRenderer& renderer, const QString& inputKey, const QString& stored,
                   const HYProtocolRenderer::SourceLookup& find) {
    Ref<RenderedSource> source;
    if (stored == HYVideoSourceInputKeyDefaultValue)
        source = renderer.defaultSourceForInputKey(inputKey);
    else if (!stored.isEmpty() && !(source = find(stored)))
        source = missingSource(stored);
    renderer.setSource(source, inputKey);
}

void restoreSources(HYProtocolRenderer& renderer, const QVariantMap& stored,
                    const HYProtocolRenderer::SourceLookup& find) {
    for (const QString& key : renderer.ports().sourceInputKeys)
        if (const QString source = stored.value(key).toString(); !source.isEmpty())
            restoreSource(renderer, key, source, find);
}

HYProtocolRenderer::SourceLookup sourcesOf(const Ref<Show>& show) {
    return [show](const QString& identifier) -> Ref<RenderedSource> {
        return show && show->sourceRepository ? show->sourceRepository->sourceForIdentifier(identifier) : nullptr;
    };
}

QVariantMap storedFiles(const HYProtocolRenderer& renderer) {
    QVariantMap stored;
    for (const QString& key : renderer.ports().fileReferenceInputKeys)
        if (const auto file = renderer.fileReferenceForInputKey(key)) stored.insert(key, file->identifier());
    return stored;
}

void restoreFiles(HYProtocolRenderer& renderer, const QVariantMap& stored, const Ref<Show>& show) {
    if (!show || !show->fileRepository) return;
    for (const QString& key : renderer.ports().fileReferenceInputKeys)
        if (const auto file = show->fileRepository->fileReferenceForIdentifier(stored.value(key).toString()))
            renderer.setInput({.file = file}, key);
}

QVariantList filesForPasteboard(const HYProtocolRenderer& renderer) {
    QVariantList files;
    for (const auto& file : renderer.allFileReferences()) files.append(file->dictionaryRepresentationForPasteboard());
    return files;
}

void addInputsToSavingDependencies(const HYProtocolRenderer& renderer, QVariantMap& dependencies) {
    for (const QVariant& source : storedSources(renderer))
        if (source != HYVideoSourceInputKeyDefaultValue)
            addSavingDependency(dependencies, QStringLiteral("sources"), source.toString());
    for (const auto& file : renderer.allFileReferences())
        addSavingDependency(dependencies, QStringLiteral("fileReferences"), file->identifier());
}

} // namespace vela
