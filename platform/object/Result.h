#pragma once

#include <QString>
#include <QVariantMap>
#include <optional>
#include <stdexcept>
#include <variant>

namespace vela {

// What went wrong: a domain, a code within it, and texts for the user. A value that is cheap to copy.
class Error {
public:
    Error() = default;
    Error(QString domain, int64_t code, QVariantMap userInfo = {})
        : domain_(std::move(domain)), code_(code), userInfo_(std::move(userInfo)) {}
    // The usual case: a text that tells the user what happened and, perhaps, one that says what to do.
    static Error describing(const QString& domain, int64_t code, const QString& description,
                            const QString& recovery = {});

    const QString& domain() const { return domain_; }
    int64_t code() const { return code_; }
    const QVariantMap& userInfo() const { return userInfo_; }

    // The text from the user info, else one made of domain and code.
    QString localizedDescription() const;
    QString localizedFailureReason() const;
    QString localizedRecoverySuggestion() const;
    QStringList localizedRecoveryOptions() const;
    std::optional<Error> underlyingError() const;

    explicit operator bool() const { return !domain_.isEmpty() || code_ != 0 || !userInfo_.isEmpty(); }
    bool is(const QString& domain, int64_t code) const { return domain_ == domain && code_ == code; }
    friend bool operator==(const Error&, const Error&) = default;

private:
    QString domain_;
    int64_t code_ = 0;
    QVariantMap userInfo_;
};

// Keys of Error::userInfo.
inline const QString ErrorDescriptionKey = QStringLiteral("NSLocalizedDescription");
inline const QString ErrorFailureReasonKey = QStringLiteral("NSLocalizedFailureReason");
inline const QString ErrorRecoverySuggestionKey = QStringLiteral("NSLocalizedRecoverySuggestion");
inline const QString ErrorRecoveryOptionsKey = QStringLiteral("NSLocalizedRecoveryOptions");
inline const QString ErrorUnderlyingKey = QStringLiteral("NSUnderlyingError");
inline const QString ErrorFilePathKey = QStringLiteral("NSFilePath");
inline const QString ErrorURLKey = QStringLiteral("NSErrorFailingURLKey");

// Domains that several parts of the system test for.
inline const QString CocoaErrorDomain = QStringLiteral("NSCocoaErrorDomain");
inline const QString PosixErrorDomain = QStringLiteral("NSPOSIXErrorDomain");
inline const QString UrlErrorDomain = QStringLiteral("NSURLErrorDomain");

// An error of the POSIX domain for `errno`, naming the file.
Error posixError(int number, const QString& path = {});

// A value or the error that took its place.
template <typename T> class [[nodiscard]] Result {
public:
    Result(T value) : content_(std::in_place_index<0>, std::move(value)) {}
    Result(Error error) : content_(std::in_place_index<1>, std::move(error)) {}

    explicit operator bool() const { return content_.index() == 0; }
    T& value() & { return std::get<0>(content_); }
    const T& value() const& { return std::get<0>(content_); }
    T&& value() && { return std::get<0>(std::move(content_)); }
    T& operator*() & { return value(); }
    const T& operator*() const& { return value(); }
    T* operator->() { return &value(); }
    const T* operator->() const { return &value(); }
    T valueOr(T other) const { return *this ? value() : std::move(other); }
    // An empty error when there is a value.
    Error error() const { return *this ? Error() : std::get<1>(content_); }

private:
    std::variant<T, Error> content_;
};

template <> class [[nodiscard]] Result<void> {
public:
    Result() = default;
    Result(Error error) : error_(std::move(error)) {}
    explicit operator bool() const { return !error_; }
    const Error& error() const { return error_; }

private:
    Error error_;
};

// A fault of the program itself, with a name that handlers can tell apart.
class Exception : public std::runtime_error {
public:
    explicit Exception(const QString& name, const QString& reason = {}, QVariantMap userInfo = {});
    const QString& name() const { return name_; }
    const QString& reason() const { return reason_; }
    const QVariantMap& userInfo() const { return userInfo_; }
    // Where it was made, a line for each call.
    const QStringList& callStackSymbols() const { return stack_; }

private:
    QString name_, reason_;
    QVariantMap userInfo_;
    QStringList stack_;
};

} // namespace vela

Q_DECLARE_METATYPE(vela::Error)
