#pragma once

#include "platform/object/Result.h"

#include <QDateTime>

namespace vela {

// Values that a file carries beside its content, in the form in which other applications of the maker read them. One
// that is missing reads as false, 0 or none. Only tests call this.
class ExtendedAttributes {
public:
    explicit ExtendedAttributes(const QString& path) : path_(path) {}

    bool boolValue(const QString& name) const;
    qint64 integerValue(const QString& name) const;
    QString stringValue(const QString& name) const;
    QDateTime dateValue(const QString& name) const;

    Result<void> setBoolValue(bool value, const QString& name);
    Result<void> setIntegerValue(qint64 value, const QString& name);
    Result<void> setStringValue(const QString& value, const QString& name);
    Result<void> setDateValue(const QDateTime& value, const QString& name);
    Result<void> removeValue(const QString& name);

private:
    QString path_;
};

} // namespace vela
