#pragma once

#include <QSizeF>
#include <QVariant>

namespace vela {

// The application's own settings: what they are at first, and those that are not simply stored under their key. The
// store is UserDefaults::standard(), which writes them to disk by itself. Safe from any thread.
class HYUserDefaults {
public:
    // Invalid when nothing is stored or registered.
    static QVariant userDefaultForKey(const QString& key);
    // An invalid value removes the key; for the fallback video format it leaves a null.
    static void setUserDefault(const QVariant& value, const QString& key);
    // Sizes are stored as "{width, height}"; an empty size stands for none.
    static QSizeF userDefaultSizeForKey(const QString& key);
    static void setUserDefaultSize(const QSizeF& size, const QString& key);

    // Once, at launch.
    static void registerUserDefaults();
    // Forgets everything that is stored. What is registered counts again.
    static void clearUserDefaults();
};

} // namespace vela
