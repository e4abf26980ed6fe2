#include "app/core/layers/templates/HYLayerTemplate.h"

#include "app/core/rendering/templates/HYCompositionRepository.h"
#include "platform/data/UserDefaults.h"
#include "platform/ui/Images.h"

namespace vela {

// An entry at the very end of the list.
static Ref<HYLayerTemplate> makeAction(const QString& name, const QString& identifier, const QString& tagline,
                                       int sortKeyLength, const QString& tableSortKey) {
    auto action = make<HYLayerTemplate>();
    action->name = name;
    action->originalName = name;
    action->compositionIdentifier = "com.nemba.marbeck.layer.nocomposition-" + identifier;
    action->tagline = tagline;
    action->sortIndex = std::numeric_limits<qint64>::max();
    action->sortKey = QString(sortKeyLength, u'Z');
    action->sortKeyTableViewSorting = tableSortKey;
    return action;
}

Ref<HYLayerTemplate> HYLayerTemplate::getMoreLayersLayerTemplate() {
    static const auto& shared =
        *new Ref(makeAction(QStringLiteral("Create Custom Layer…"), "getmore",
                            "Visit our website to learn how to create custom layers.", 36, "tableViewSorting_Z"));
    return shared;
}

Ref<HYLayerTemplate> HYLayerTemplate::importLayersFromDiskLayerTemplate() {
    static const auto& shared = *new Ref(makeAction(QStringLiteral("Import Layers from Disk…"), "import",
                                                    "Import a layer from disk.", 45, "tableViewSorting_ZZ"));
    return shared;
}

QIcon HYLayerTemplate::icon() const {
    const bool isAction = sortIndex() == std::numeric_limits<qint64>::max();
    return isAction ? imageNamed("LayerTemplateGenericIcon") : HYProtocolCompositionTemplate::icon();
}

bool HYLayerTemplate::updateTemplateWithCompositionURL(const QUrl& url) {
    if (!HYProtocolCompositionTemplate::updateTemplateWithCompositionURL(url)) return false;
    updateStates();
    return true;
}

void HYLayerTemplate::updateStates() {
    if (const auto repository = repository_.lock(); repository && !categoryArray().isEmpty())
        sortIndex = repository->getSortIndexForCategory(categoryArray().first());
    if (UserDefaults::standard().value(HYLayerTemplatesUserFavorites).toStringList().contains(compositionIdentifier()))
        isFavorited = true;
    updateName();
}

void HYLayerTemplate::updateName() {
    const QString whole = originalName(), prefix = categoryArray().value(0);
    const bool isShortened = !isFavorited() && prefix != u"Audio" && whole.startsWith(prefix);
    const QString rest = isShortened ? whole.mid(prefix.size()).trimmed() : QString();
    name = rest.isEmpty() ? whole : rest;
}

} // namespace vela
