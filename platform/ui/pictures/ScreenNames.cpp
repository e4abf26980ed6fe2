#include "platform/ui/pictures/ScreenNames.h"

#include <QGuiApplication>
#include <QScreen>
#include <algorithm>

namespace vela {

namespace {

struct NumberedScreen {
    QString name, number; // that it had first, and that it has now or had when it was last there
    QSizeF size;          // in millimetres, which is all that tells it from others
};

QList<NumberedScreen>& numberedScreens() {
    static auto& screens = *new QList<NumberedScreen>;
    return screens;
}

// Under Wayland the X server of Debian 12 numbers a screen anew whenever that is plugged in or wakes up.
void recognizeScreens() {
    auto& known = numberedScreens();
    const auto screens = QGuiApplication::screens();
    for (const QScreen* screen : screens) {
        const QString number = screen->name();
        const bool isKnown = std::ranges::find(known, number, &NumberedScreen::number) != known.end();
        if (isKnown || !number.startsWith(u"XWAYLAND")) continue;
        const auto same = std::ranges::find_if(known, [&](const NumberedScreen& one) {
            return one.size == screen->physicalSize() &&
                   std::ranges::find(screens, one.number, &QScreen::name) == screens.end();
        });
        if (same == known.end())
            known.append({number, number, screen->physicalSize()});
        else
            same->number = number;
    }
}

} // namespace

QString nameOf(const QScreen* screen) {
    static const auto follows [[maybe_unused]] = [] {
        recognizeScreens();
        // Later, since of a change the toolkit tells first what is new.
        return QObject::connect(
            qGuiApp, &QGuiApplication::screenAdded, qGuiApp, [] { recognizeScreens(); }, Qt::QueuedConnection);
    }();
    const auto& known = numberedScreens();
    const auto found = std::ranges::find(known, screen->name(), &NumberedScreen::number);
    return found == known.end() ? screen->name() : found->name;
}

} // namespace vela
