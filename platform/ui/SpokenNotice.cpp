#include "platform/ui/SpokenNotice.h"

#include <QAccessibleWidget>

namespace vela {

// Screen readers follow the keyboard. Of all else they read only notifications, and those when they appear.
static QAccessibleInterface* notification(const QString& className, QObject* object) {
    if (className != QLatin1String(SpokenNotice::staticMetaObject.className())) return nullptr;
    return new QAccessibleWidget(static_cast<QWidget*>(object), QAccessible::Notification);
}

SpokenNotice::SpokenNotice(QWidget* parent) : QWidget(parent) {
    [[maybe_unused]] static const bool isKnown = (QAccessible::installFactory(notification), true);
    setFixedSize(0, 0);
}

void SpokenNotice::tell(const QString& text) {
    setAccessibleName(text);
    QAccessibleEvent appearance(this, QAccessible::ObjectShow);
    QAccessible::updateAccessibility(&appearance);
}

} // namespace vela
