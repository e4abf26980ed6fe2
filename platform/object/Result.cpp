#include "platform/object/Result.h"

#include <QCoreApplication>
#include <cstdlib>
#include <cstring>
#include <cxxabi.h>
#include <execinfo.h>
#include <memory>

namespace vela {

Error Error::describing(const QString& domain, int64_t code, const QString& description, const QString& recovery) {
    QVariantMap info{{ErrorDescriptionKey, description}};
    if (!recovery.isEmpty()) info.insert(ErrorRecoverySuggestionKey, recovery);
    return {domain, code, info};
}

QString Error::localizedDescription() const {
    const QString text = userInfo_.value(ErrorDescriptionKey).toString();
    if (!text.isEmpty()) return text;
    const QString reason = localizedFailureReason();
    if (!reason.isEmpty()) return QStringLiteral("The operation couldn’t be completed. %1").arg(reason);
    return QStringLiteral("The operation couldn’t be completed. (%1 error %2.)").arg(domain_).arg(code_);
}

QString Error::localizedFailureReason() const {
    return userInfo_.value(ErrorFailureReasonKey).toString();
}

QString Error::localizedRecoverySuggestion() const {
    return userInfo_.value(ErrorRecoverySuggestionKey).toString();
}

QStringList Error::localizedRecoveryOptions() const {
    return userInfo_.value(ErrorRecoveryOptionsKey).toStringList();
}

std::optional<Error> Error::underlyingError() const {
    const QVariant inner = userInfo_.value(ErrorUnderlyingKey);
    return inner.canConvert<Error>() ? std::optional(inner.value<Error>()) : std::nullopt;
}

Error posixError(int number, const QString& path) {
    QVariantMap info{{ErrorFailureReasonKey, QString::fromLocal8Bit(std::strerror(number))}};
    if (!path.isEmpty()) {
        info.insert(ErrorFilePathKey, path);
        info.insert(ErrorDescriptionKey,
                    QStringLiteral("%1: %2").arg(path, QString::fromLocal8Bit(std::strerror(number))));
    }
    return {PosixErrorDomain, number, info};
}

namespace {

QStringList currentStack() {
    void* frames[64];
    const int count = backtrace(frames, 64);
    std::unique_ptr<char*, void (*)(void*)> symbols(backtrace_symbols(frames, count), std::free);
    QStringList stack;
    for (int i = 2; i < count && symbols; ++i) {
        QString line = QString::fromLocal8Bit(symbols.get()[i]);
        const int open = line.indexOf('('), plus = line.indexOf('+', open);
        if (open > 0 && plus > open + 1) {
            int status = 0;
            std::unique_ptr<char, void (*)(void*)> name(
                abi::__cxa_demangle(line.mid(open + 1, plus - open - 1).toLatin1().constData(), nullptr, nullptr,
                                    &status),
                std::free);
            if (status == 0) line = line.left(open + 1) + QString::fromLocal8Bit(name.get()) + line.mid(plus);
        }
        stack.append(line);
    }
    return stack;
}

} // namespace

Exception::Exception(const QString& name, const QString& reason, QVariantMap userInfo)
    : std::runtime_error((reason.isEmpty() ? name : name + ": " + reason).toStdString()),
      name_(name),
      reason_(reason),
      userInfo_(std::move(userInfo)),
      stack_(currentStack()) {}

} // namespace vela
