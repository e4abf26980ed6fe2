#include "threads/Guard.h"

#include "object/Result.h"
#include "threads/Log.h"

#include <cxxabi.h>
#include <memory>

namespace vela {

bool runGuarded(const std::function<void()>& block, const QString& where) {
    try {
        block();
        return true;
    } catch (...) {
        logMessage(QStringLiteral("Exception in %1: %2").arg(where, describeCurrentException()));
        return false;
    }
}

QString describeCurrentException() {
    try {
        throw;
    } catch (const Exception& exception) {
        return QStringLiteral("%1: %2\n%3")
            .arg(exception.name(), exception.reason(), exception.callStackSymbols().join('\n'));
    } catch (const std::exception& exception) {
        std::unique_ptr<char, decltype(&free)> name(
            abi::__cxa_demangle(typeid(exception).name(), nullptr, nullptr, nullptr), &free);
        return QStringLiteral("%1: %2").arg(name ? name.get() : "std::exception", exception.what());
    } catch (...) {
        return QStringLiteral("an exception without a description");
    }
}

} // namespace vela
