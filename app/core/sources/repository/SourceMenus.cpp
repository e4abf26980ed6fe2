#include "app/core/sources/repository/SourceMenus.h"

#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/rendering/templates/HYProtocolCompositionTemplate.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/templates/HYAnimationTemplateRepository.h"
#include "platform/data/UserDefaults.h"
#include "platform/ui/Images.h"
#include "platform/ui/Menu.h"

namespace vela {

namespace {

using Sources = HYSourceRepository::Sources;

// Compares as the code points do.
QList<uint> plainOrder(const QString& text) {
    return text.normalized(QString::NormalizationForm_C).toUcs4();
}

QIcon menuImage(const HYSource& source) {
    if (source.compositionIdentifier().isEmpty()) return source.layerSettingIcon();
    const auto animation = std::dynamic_pointer_cast<HYProtocolCompositionTemplate>(
        HYAnimationTemplateRepository::sharedAnimationTemplateRepository().templateForCompositionIdentifier(
            source.compositionIdentifier()));
    if (!animation || animation->previewImage().isNull()) return source.layerSettingIcon();
    return imageByResizingToSize(QPixmap::fromImage(animation->previewImage()), menuItemSize);
}

void addSection(Menu& menu, const QString& title, Sources sources, const SourceMenuOptions& options) {
    if (options.filter) sources.removeIf([&](const auto& source) { return !options.filter(*source); });
    if (sources.isEmpty()) return;

    if (!menu.actions().isEmpty()) menu.addSeparator();
    menu.addItem(title)->setEnabled(false);
    for (const auto& source : std::as_const(sources)) {
        MenuItem* item = menu.addItem(
            MenuItem::withValue(source->name(), options.useIdentifiers ? source->identifier() : toVariant(source)));
        if (options.target && !options.action.isEmpty()) item->setAction(options.action, options.target);
        item->setIcon(menuImage(*source));
        item->setState(source == options.selectedSource);
    }
}

} // namespace

std::unique_ptr<Menu> sourcesMenu(const HYSourceRepository& repository, const SourceMenuOptions& options) {
    auto menu = std::make_unique<Menu>();
    const bool listsParticipants =
        options.includeZoomSources || UserDefaults::standard().boolValue("HYDebugEnableZoomSourceSelection");
    for (HYSourceGroup group : repository.groups.sourceGroups()) {
        if (!listsParticipants)
            group.sources.removeIf([](const auto& source) { return source->isMeetingParticipant(); });
        addSection(*menu, group.groupItem->name(), group.sources, options);
    }
    if (options.includePlaceholders) {
        Sources placeholders = repository.placeholderSources();
        std::ranges::stable_sort(placeholders, {}, &HYSource::name);
        addSection(*menu, QStringLiteral("Placeholders"), placeholders, options);
    }
    return menu;
}

bool sourceComesBefore(const HYSource& a, const HYSource& b) {
    const auto first = plainOrder(a.sortKeyLevel1()), second = plainOrder(b.sortKeyLevel1());
    return first != second ? first < second : plainOrder(a.sortKeyLevel2()) < plainOrder(b.sortKeyLevel2());
}

} // namespace vela
