#pragma once

#include <QString>
#include <QVariant>
#include <limits>
#include <optional>

namespace vela {

// Stands between the value of a text field and its text, and checks what is typed.
class Formatter {
public:
    virtual ~Formatter() = default;
    // As it is shown; a null text for values of another kind.
    virtual QString stringForValue(const QVariant& value) const = 0;
    // As it is edited.
    virtual QString editingStringForValue(const QVariant& value) const { return stringForValue(value); }
    // The value of a text; none when it is no such value.
    virtual std::optional<QVariant> valueForString(const QString& text) const = 0;
    // Asked at each change by the user. False refuses it; or `text` and `cursor` may be bettered.
    virtual bool isPartialStringValid(QString& /*text*/, int& /*cursor*/) const { return true; }
    // For the user: why a text is refused.
    virtual QString errorDescription() const { return {}; }
};

// Numbers as the user's language writes them, with or without a unit. Values outside of the limits are moved to them.
class NumberFormatter : public Formatter {
public:
    // "0.0" always shows one digit after the point, "#,##0.###" up to three, with thousands apart.
    explicit NumberFormatter(const QString& pattern = QStringLiteral("0"), const QString& unit = {});

    double minimum = -std::numeric_limits<double>::infinity(), maximum = std::numeric_limits<double>::infinity();
    double scale = 1; // what is shown for a value of 1: 100 for percents

    QString stringForValue(const QVariant& value) const override;
    QString editingStringForValue(const QVariant& value) const override;
    std::optional<QVariant> valueForString(const QString& text) const override;
    bool isPartialStringValid(QString& text, int& cursor) const override;
    QString errorDescription() const override { return QStringLiteral("Must be a number."); }

private:
    QString withoutUnit(QString text) const;
    QString digits(double number, bool grouped) const;
    int leastDecimals_ = 0, mostDecimals_ = 0;
    bool isGrouped_ = false;
    const QString unit_;
};

} // namespace vela
