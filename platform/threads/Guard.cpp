#include "platform/threads/Guard.h"

#include "platform/object/Result.h"
#include "platform/threads/Log.h"

#include <cxxabi.h>
#include <memory>

namespace vela {

bool runGuarded(const std::function<void()>& block, const QString& where) {
    try {
        block();
        return true;
    } catch (...) {
        const auto [text, callStack] = describeCurrentException();
        logMessage(QStringLiteral("Exception in %1: %2\n%3").arg(where, text, callStack.join('\n')));
        return false;
    }
}

ExceptionDescription describeCurrentException() {
    const QStringList here = Exception("here").callStackSymbols();
    if (!std::current_exception()) return {"no exception", here};
    try {
        throw;
    } catch (const Exception& exception) {
        return {QStringLiteral("%1: %2").arg(exception.name(), exception.reason()), exception.callStackSymbols()};
    } catch (const std::exception& exception) {
        const std::unique_ptr<char, decltype(&free)> name(
            abi::__cxa_demangle(typeid(exception).name(), nullptr, nullptr, nullptr), &free);
        return {QStringLiteral("%1: %2").arg(name ? name.get() : "std::exception", exception.what()), here};
    } catch (...) {
        return {"an exception without a description", here};
    }
}

} // namespace vela
