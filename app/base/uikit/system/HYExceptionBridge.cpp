#include "app/base/uikit/system/HYExceptionBridge.h"

namespace vela {

Result<void> HYExceptionBridge::catchException(const std::function<void()>& block) {
    try {
        block();
        return {};
    } catch (const Exception& exception) {
        return Error(exception.name(), 0, exception.userInfo());
    } catch (const std::exception& exception) {
        return Error::describing(QStringLiteral("std::exception"), 0, QString::fromUtf8(exception.what()));
    }
}

} // namespace vela
