#include "app/base/shell/windows/WindowControllerFactory.h"

#include <QLayout>

namespace vela {

static Qt::WindowFlags flagsOf(unsigned style) {
    using Configuration = WindowControllerConfiguration;
    Qt::WindowFlags flags = Qt::Window | Qt::CustomizeWindowHint;
    if (style & Configuration::Titled) flags |= Qt::WindowTitleHint | Qt::WindowSystemMenuHint;
    if (style & Configuration::Closable) flags |= Qt::WindowCloseButtonHint;
    if (style & Configuration::Miniaturizable) flags |= Qt::WindowMinimizeButtonHint;
    if (style & Configuration::Resizable) flags |= Qt::WindowMaximizeButtonHint;
    return flags;
}

Ref<WindowController> WindowControllerFactory::create(const WindowControllerConfiguration& configuration) {
    auto controller = ClassRegistry<WindowController>::shared().make(configuration.storyboardName + '/' +
                                                                     configuration.sceneIdentifier);
    if (!controller) return nullptr;
    QWidget* window = controller->window();
    window->setAttribute(Qt::WA_DeleteOnClose, configuration.releasedWhenClosed);
    window->setWindowFlags(flagsOf(configuration.styleMask));
    if (!(configuration.styleMask & WindowControllerConfiguration::Resizable)) {
        if (window->layout())
            window->layout()->setSizeConstraint(QLayout::SetFixedSize);
        else
            window->setFixedSize(window->size());
    }
    return controller;
}

} // namespace vela
