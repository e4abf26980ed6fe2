#include "platform/ui/pictures/ScreenNames.h"

#include <QGuiApplication>
#include <QHash>
#include <QScreen>
#include <algorithm>

namespace vela {

namespace {

// Under Wayland the X server of Debian 12 numbers a screen anew whenever that is plugged in or wakes up.
bool isNumbered(const QScreen& screen) {
    return screen.name().startsWith(u"XWAYLAND");
}

class KnownScreens : public QObject {
public:
    KnownScreens() {
        recognize();
        connect(qGuiApp, &QGuiApplication::screenRemoved, this, [this](const QScreen* screen) {
            if (isNumbered(*screen)) gone_.append({names_.value(screen->name()), screen->physicalSize()});
        });
        // Later, since of a change the toolkit tells first what is new.
        connect(
            qGuiApp, &QGuiApplication::screenAdded, this, [this] { recognize(); }, Qt::QueuedConnection);
    }
    QString nameOf(const QScreen& screen) const { return names_.value(screen.name(), screen.name()); }

private:
    struct Gone {
        QString name;
        QSizeF size; // in millimetres, which is all that tells it from others
    };

    void recognize() {
        for (const QScreen* screen : QGuiApplication::screens()) {
            if (names_.contains(screen->name())) continue;
            const auto same = std::ranges::find(gone_, screen->physicalSize(), &Gone::size);
            const bool isBack = isNumbered(*screen) && same != gone_.end();
            names_.insert(screen->name(), isBack ? same->name : screen->name());
            if (isBack) gone_.erase(same);
        }
    }

    QHash<QString, QString> names_; // by the toolkit's
    QList<Gone> gone_;
};

} // namespace

QString nameOf(const QScreen* screen) {
    static const auto& known = *new KnownScreens;
    return known.nameOf(*screen);
}

} // namespace vela
