#include "app/window/sourcelist/panel/HYSourceUsesListViewController.h"

#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/core/sources/HYSource.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Images.h"

#include <QListWidget>

namespace vela {

namespace {

constexpr int rowHeight = 20, mostRows = 10;
constexpr QSize iconSize(16, 16);

void addRow(QListWidget& list, const QString& text, const QIcon& image, Font font, bool isOnAir) {
    QIcon shown = image.isMask() ? imageTintedWithColor(image, textColor(Tone::Primary)) : image;
    if (shown.isNull()) shown = highResolutionImage(iconSize, [](QPainter&) {});
    auto* item = new QListWidgetItem(shown, text, &list);
    item->setFont(themeFont(font));
    item->setToolTip(text);
    item->setSizeHint({0, rowHeight});
    if (isOnAir) item->setForeground(textColor(Tone::Error));
}

} // namespace

QWidget* HYSourceUsesListViewController::loadView() {
    auto* list = new QListWidget;
    list->setSelectionMode(QAbstractItemView::NoSelection);
    list->setFocusPolicy(Qt::NoFocus);
    list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    list->setIconSize(iconSize);
    for (const auto& [source, uses] : sources_) {
        const bool isOnAir = source->tallyState() >= HYTallyStateEffect;
        addRow(*list, source->name() + (isOnAir ? " is on air, used by:" : " is used by:"), source->layerSettingIcon(),
               Font::Header, isOnAir);
        for (const HYSourceUse& use : uses) addRow(*list, use.title(), use.icon, Font::Text, use.isOnAir);
    }
    list->setFixedHeight(std::min(list->count(), mostRows) * rowHeight + 2 * list->frameWidth() + 4);
    return list;
}

void confirmRemovalOfUsedSources(const QList<SourceUses::UsedSource>& sources, const Block& remove) {
    Alert alert("Delete sources that are currently in use?",
                "Some of the sources selected for deletion are currently in use. If you don’t assign an alternative "
                "source in the settings of the following layers, sources or output destinations, it will be reset to "
                "the default value.",
                {"Cancel", "Delete Sources"});
    const auto list = make<HYSourceUsesListViewController>(sources);
    alert.accessoryView = list->view();
    alert.show([list, remove](int answer) {
        if (answer == Alert::SecondButton) remove();
    });
}

} // namespace vela
