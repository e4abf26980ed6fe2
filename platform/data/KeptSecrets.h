#pragma once

#include <QMap>
#include <QString>
#include <future>

namespace vela {

// What a model object keeps among the user's secrets, by item and owner. Only changes are written, so a secret that
// could not be read is not lost. For one thread at a time.
class KeptSecrets {
public:
    // Empty when there is none. Waits, perhaps for the user to unlock them.
    QString read(const QString& item, const QString& owner);
    // Returns at once. An empty value removes the item.
    void keep(const QString& item, const QString& owner, const QString& value);
    // Gives what is on its way a moment to be written, as the program may be about to end.
    void settle() const;

private:
    QMap<std::pair<QString, QString>, QString> known_;
    std::future<void> lastWrite_;
};

} // namespace vela
