#pragma once

#include <QHash>
#include <QStringList>
#include <atomic>
#include <mutex>
#include <typeinfo>

namespace vela {

// Which properties the objects of a class have, and where in an object they lie. The first object that is made tells
// while it is constructed; so a property itself needs no room for its name and what it follows.
class ClassTable {
public:
    // The one table of the class.
    static ClassTable& of(const std::type_info& type);

    // Without namespaces.
    const QString& className() const { return className_; }
    // In the order of declaration, base classes first.
    QStringList keys() const;
    // The distance from the object to the property, or -1.
    int find(const QString& key) const;
    QString keyAt(int distance) const;
    // The key paths that the value follows.
    QStringList dependencies(const QString& key) const;

    // A key that exists already goes to the newcomer: the derived class hides it.
    void add(const QString& key, int distance, const QStringList& dependencies);
    // An object is complete, and so is the table.
    void close() { isClosed_.store(true, std::memory_order_release); }
    bool isClosed() const { return isClosed_.load(std::memory_order_acquire); }

private:
    explicit ClassTable(const std::type_info& type);
    std::unique_lock<std::mutex> lockUnlessClosed() const;

    QString className_;
    std::atomic<bool> isClosed_ = false;
    mutable std::mutex mutex_; // needed until the table is closed
    QHash<QString, int> distances_;
    QHash<QString, QStringList> dependencies_;
    QStringList keys_;
};

} // namespace vela
