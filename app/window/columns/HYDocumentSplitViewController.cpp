#include "app/window/columns/HYDocumentSplitViewController.h"

#include "app/core/show/Show.h"
#include "platform/data/UserDefaults.h"

namespace vela {

QString HYDocumentSplitViewController::autosaveName() const {
    const auto show = document();
    return show ? show->identifier() + '-' + name_ : QString();
}

void HYDocumentSplitViewController::viewDidLoad() {
    identifierToken_ = document()->uniqueIdentifier.observe(
        this, [this](int) { restorePaneSizes(); }, Initial);
}

void HYDocumentSplitViewController::restorePaneSizes() {
    QList<int> sizes;
    for (const QVariant& size : UserDefaults::standard().value(defaultsKey()).toList())
        sizes.append(std::clamp(size.toInt(), 0, 1 << 16));
    if (!sizes.isEmpty()) {
        hasOwnSizes_ = true;
        setPaneSizes(sizes);
    } else if (hasOwnSizes_) { // saved under another name, the show keeps its layout
        userDidMoveDivider();
    }
}

void HYDocumentSplitViewController::userDidMoveDivider() {
    hasOwnSizes_ = true;
    if (document()) UserDefaults::standard().setValue(defaultsKey(), toVariant(paneSizes()));
}

} // namespace vela
