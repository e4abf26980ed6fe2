#pragma once

#include "platform/object/Object.h"

namespace vela {

// The user's settings. A key is looked up among the stored values, then the global ones, then the registered defaults.
// Safe from any thread. Each key can be observed and bound as a property of this object.
class UserDefaults : public Object {
public:
    static UserDefaults& standard();
    // Makes a set of defaults that is kept in that file; for tests and for tools.
    static Ref<UserDefaults> atPath(const QString& path);

    QVariant value(const QString& key) const;
    bool isStored(const QString& key) const;
    // 0, false or empty when absent; numbers are read from text, too.
    bool boolValue(const QString& key) const;
    qint64 integerValue(const QString& key) const;
    double doubleValue(const QString& key) const;
    QString stringValue(const QString& key) const;

    // Tells observers of the key and posts UserDefaultsDidChangeNotification. An invalid value removes the key; one
    // that property lists can't hold is refused.
    void setValue(const QString& key, const QVariant& value);
    void remove(const QString& key) { setValue(key, {}); }
    // Sets what `edit` makes of the stored value, or else of the registered one, so that several threads may each
    // change their part of a dictionary. Other threads wait meanwhile, and `edit` must not use these defaults.
    void updateValue(const QString& key, const std::function<QVariant(const QVariant&)>& edit);
    // Later registrations replace earlier ones, key by key.
    void registerDefaults(const QVariantMap& defaults);
    QVariantMap storedValues() const;
    // Forgets everything stored; registered values stay.
    void removeAll();
    // Waits until all is on disk, and takes over what other processes have stored. It is also written by itself, soon
    // after each change and at exit.
    bool synchronize();

    // Every text is a key, also one with dots.
    bool hasKey(const QString&) const override { return true; }
    QVariant valueForUndefinedKey(const QString& key) const override { return value(key); }
    bool setValueForUndefinedKey(const QString& key, const QVariant& value) override {
        setValue(key, value);
        return true;
    }

    explicit UserDefaults(const QString& path);
    ~UserDefaults() override;

private:
    void changed();

    struct State;
    std::unique_ptr<State> state_;
};

inline const QString UserDefaultsDidChangeNotification = QStringLiteral("NSUserDefaultsDidChangeNotification");

} // namespace vela
