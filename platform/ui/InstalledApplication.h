#pragma once

#include <QIcon>
#include <QStringList>

namespace vela {

// A program of the user's desktop, as its desktop entry describes it.
struct InstalledApplication {
    // The programs that take the file's kind, by name; numbers in names count by their value.
    static QList<InstalledApplication> thoseThatOpen(const QString& path);

    QIcon icon() const;
    // Starts it with the files, without a shell and without waiting for it; once for each if it takes one at a time.
    // Those that are gone are left out; false when none is left.
    bool open(const QStringList& paths) const;

    QString name, iconName;
    QStringList command; // with field codes like "%f"
};

} // namespace vela
