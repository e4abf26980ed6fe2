#pragma once

#include "platform/object/Result.h"

#include <QStringList>
#include <QVariant>
#include <memory>
#include <vector>

namespace vela {

struct Execution;

// A calculation with numbers, texts, colours and structures, as authors write it: "x * 2 + panel.width",
// "score > 9 ? 'many' : format(score, '0.0')". FormulaFunctions.cpp has the functions. Immutable, safe from any thread.
class Formula {
public:
    // The error says what is wrong, and at which character.
    static Result<Formula> parse(const QString& text);

    // What the formula reads, with dots as written ("panel.width"), each once.
    const QStringList& names() const { return names_; }
    // `values` has one for each name. Wrong types give 0 or nothing, never an error.
    QVariant evaluate(const std::vector<QVariant>& values) const;

    struct Node;

private:
    std::shared_ptr<const Node> root_;
    QStringList names_;
};

// A function that formulas may call.
struct FormulaFunction {
    const char* name;
    int fewest, most; // arguments
    QVariant (*call)(const std::vector<QVariant>& arguments);
    const char* help;
};
const std::vector<FormulaFunction>& formulaFunctions();

// What formulas know without a connection: "time", "index" and others.
struct FormulaSurrounding {
    const char* name;
    QVariant (*value)(double time, const Execution& frame);
    const char* help;
};
const std::vector<FormulaSurrounding>& formulaSurroundings();
const FormulaSurrounding* formulaSurrounding(const QString& name);

double formulaNumber(const QVariant& value); // 0 for what is none
QString formulaText(const QVariant& value);

// No formula makes a longer text: a few that double what they get would fill the memory.
inline constexpr qsizetype mostFormulaLetters = 1'000'000;
// The value, cut off if it is a text that is too long.
QVariant limitedText(QVariant value);

} // namespace vela
