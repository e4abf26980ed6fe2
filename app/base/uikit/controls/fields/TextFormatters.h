#pragma once

#include "platform/ui/Formatter.h"

namespace vela {

// Keeps a field to one line: line breaks go as they come in. Only tests call this.
class HYSingleLineTextFormatter : public Formatter {
public:
    bool trimSpaces = true; // at both ends, when editing begins

    QString stringForValue(const QVariant& value) const override;
    QString editingStringForValue(const QVariant& value) const override;
    std::optional<QVariant> valueForString(const QString& text) const override { return text; }
    bool isPartialStringValid(QString& text, int& cursor) const override;
};

// Refuses every edit that does not leave a whole IPv4 address. Only tests call this.
class HYIPv4AddressFormatter : public Formatter {
public:
    QString stringForValue(const QVariant& value) const override;
    std::optional<QVariant> valueForString(const QString& text) const override { return text; }
    bool isPartialStringValid(QString& text, int& cursor) const override;
};

} // namespace vela
