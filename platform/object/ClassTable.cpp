#include "platform/object/ClassTable.h"

#include <cxxabi.h>
#include <memory>
#include <typeindex>
#include <unordered_map>

namespace vela {

ClassTable& ClassTable::of(const std::type_info& type) {
    static std::mutex mutex;
    static auto& tables = *new std::unordered_map<std::type_index, std::unique_ptr<ClassTable>>;
    std::lock_guard lock(mutex);
    auto& table = tables[type];
    if (!table) table.reset(new ClassTable(type));
    return *table;
}

ClassTable::ClassTable(const std::type_info& type) {
    int status = 0;
    std::unique_ptr<char, void (*)(void*)> demangled(abi::__cxa_demangle(type.name(), nullptr, nullptr, &status),
                                                     std::free);
    className_ = QString::fromLatin1(status == 0 ? demangled.get() : type.name());
    // Nothing before the last "::" that stands outside of template arguments.
    const int arguments = className_.indexOf('<');
    const int scope = className_.lastIndexOf(QLatin1String("::"), arguments < 0 ? -1 : arguments - className_.size());
    if (scope >= 0) className_ = className_.mid(scope + 2);
}

std::unique_lock<std::mutex> ClassTable::lockUnlessClosed() const {
    return isClosed() ? std::unique_lock<std::mutex>() : std::unique_lock(mutex_);
}

QStringList ClassTable::keys() const {
    auto lock = lockUnlessClosed();
    return keys_;
}

int ClassTable::find(const QString& key) const {
    auto lock = lockUnlessClosed();
    return distances_.value(key, -1);
}

QString ClassTable::keyAt(int distance) const {
    auto lock = lockUnlessClosed();
    return distances_.key(distance);
}

QStringList ClassTable::dependencies(const QString& key) const {
    auto lock = lockUnlessClosed();
    return dependencies_.value(key);
}

void ClassTable::add(const QString& key, int distance, const QStringList& dependencies) {
    std::lock_guard lock(mutex_);
    if (isClosed()) return; // by another thread, meanwhile
    if (!distances_.contains(key)) keys_.append(key);
    distances_.insert(key, distance);
    dependencies_.insert(key, dependencies);
}

} // namespace vela
