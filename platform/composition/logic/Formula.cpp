#include "platform/composition/logic/Formula.h"

#include "platform/composition/CompositionLog.h"
#include "platform/composition/PortValue.h"

#include <cmath>

namespace vela {

namespace {

enum class Operation {
    Constant,
    Name,
    Call,
    Not,
    Negative,
    Choose,
    Or,
    And,
    Equal,
    Unequal,
    Less,
    LessOrEqual,
    Greater,
    GreaterOrEqual,
    Add,
    Subtract,
    Multiply,
    Divide,
    Remainder,
};

struct OperatorInfo {
    QLatin1String text;
    int strength;
    Operation operation;
};
// Longer ones first where one begins like another.
const OperatorInfo operators[] = {
    {QLatin1String("||"), 1, Operation::Or},          {QLatin1String("&&"), 2, Operation::And},
    {QLatin1String("=="), 3, Operation::Equal},       {QLatin1String("!="), 3, Operation::Unequal},
    {QLatin1String("<="), 4, Operation::LessOrEqual}, {QLatin1String(">="), 4, Operation::GreaterOrEqual},
    {QLatin1String("<"), 4, Operation::Less},         {QLatin1String(">"), 4, Operation::Greater},
    {QLatin1String("+"), 5, Operation::Add},          {QLatin1String("-"), 5, Operation::Subtract},
    {QLatin1String("*"), 6, Operation::Multiply},     {QLatin1String("/"), 6, Operation::Divide},
    {QLatin1String("%"), 6, Operation::Remainder},
};

bool isText(const QVariant& value) {
    return value.typeId() == QMetaType::QString;
}
bool isTrue(const QVariant& value) {
    return portValue<bool>(value).value_or(false);
}

bool isEqual(const QVariant& a, const QVariant& b) {
    if (isText(a) || isText(b)) return formulaText(a) == formulaText(b);
    if (!a.isValid() || !b.isValid()) return formulaNumber(a) == formulaNumber(b) && isTrue(a) == isTrue(b);
    return a == b;
}

bool isLess(const QVariant& a, const QVariant& b) {
    if (isText(a) && isText(b)) return a.toString().localeAwareCompare(b.toString()) < 0;
    return formulaNumber(a) < formulaNumber(b);
}

} // namespace

double formulaNumber(const QVariant& value) {
    return value.typeId() == QMetaType::Double ? *static_cast<const double*>(value.constData())
                                               : portValue<double>(value).value_or(0);
}

QString formulaText(const QVariant& value) {
    return portValue<QString>(value).value_or(QString());
}

QVariant limitedText(QVariant value) {
    if (!isText(value) || static_cast<const QString*>(value.constData())->size() <= mostFormulaLetters) return value;
    logComposition(QStringLiteral("A formula makes a text of more than a million letters, which is cut off"));
    return value.toString().left(mostFormulaLetters);
}

struct Formula::Node {
    Operation operation = Operation::Constant;
    QVariant constant;
    int name = 0;
    const FormulaFunction* function = nullptr;
    std::vector<std::unique_ptr<Node>> operands;

    QVariant evaluate(const std::vector<QVariant>& values) const;
    QVariant operand(size_t index, const std::vector<QVariant>& values) const {
        return operands[index]->evaluate(values);
    }
    QVariant call(const std::vector<QVariant>& values) const;
    QVariant calculate(const QVariant& a, const QVariant& b) const;
};

QVariant Formula::Node::evaluate(const std::vector<QVariant>& values) const {
    switch (operation) {
    case Operation::Constant:
        return constant;
    case Operation::Name:
        return values[name];
    case Operation::Call:
        return call(values);
    case Operation::Not:
        return !isTrue(operand(0, values));
    case Operation::Negative:
        return -formulaNumber(operand(0, values));
    case Operation::Choose:
        return operand(isTrue(operand(0, values)) ? 1 : 2, values);
    case Operation::Or:
        return isTrue(operand(0, values)) || isTrue(operand(1, values));
    case Operation::And:
        return isTrue(operand(0, values)) && isTrue(operand(1, values));
    default:
        return calculate(operand(0, values), operand(1, values));
    }
}

QVariant Formula::Node::call(const std::vector<QVariant>& values) const {
    std::vector<QVariant> arguments;
    arguments.reserve(operands.size());
    for (const auto& operand : operands) arguments.push_back(operand->evaluate(values));
    return limitedText(function->call(arguments));
}

QVariant Formula::Node::calculate(const QVariant& a, const QVariant& b) const {
    switch (operation) {
    case Operation::Equal:
        return isEqual(a, b);
    case Operation::Unequal:
        return !isEqual(a, b);
    case Operation::Less:
        return isLess(a, b);
    case Operation::LessOrEqual:
        return !isLess(b, a);
    case Operation::Greater:
        return isLess(b, a);
    case Operation::GreaterOrEqual:
        return !isLess(a, b);
    case Operation::Add:
        if (isText(a) || isText(b)) return limitedText(formulaText(a) + formulaText(b));
        return formulaNumber(a) + formulaNumber(b);
    case Operation::Subtract:
        return formulaNumber(a) - formulaNumber(b);
    case Operation::Multiply:
        return formulaNumber(a) * formulaNumber(b);
    default:
        break;
    }
    const double divisor = formulaNumber(b);
    if (divisor == 0) return 0.0;
    const double dividend = formulaNumber(a);
    // The remainder has the sign of the divisor, so that a pattern goes on below 0.
    return operation == Operation::Divide ? dividend / divisor : dividend - divisor * std::floor(dividend / divisor);
}

// ------------------------------------------------------------------------------------------------------------------

namespace {

using NodeRef = std::unique_ptr<Formula::Node>;

struct SyntaxError {
    qsizetype at;
    QString what;
};

class Parser {
public:
    explicit Parser(const QString& text) : text_(text) {}

    NodeRef parseAll() {
        NodeRef root = choice();
        if (peek() != QChar()) fail(QStringLiteral("unexpected \"%1\"").arg(peek()));
        return root;
    }
    QStringList names;

private:
    [[noreturn]] void fail(const QString& what) const { throw SyntaxError{at_, what}; }

    QChar peek() {
        while (at_ < text_.size() && text_[at_].isSpace()) ++at_;
        return at_ < text_.size() ? text_[at_] : QChar();
    }
    bool take(QChar expected) {
        if (peek() != expected) return false;
        ++at_;
        return true;
    }
    void expect(QChar expected) {
        if (!take(expected)) fail(QStringLiteral("\"%1\" is missing").arg(expected));
    }

    static NodeRef make(Operation operation, NodeRef a, NodeRef b = nullptr, NodeRef c = nullptr) {
        auto node = std::make_unique<Formula::Node>();
        node->operation = operation;
        for (NodeRef* operand : {&a, &b, &c})
            if (*operand) node->operands.push_back(std::move(*operand));
        return node;
    }
    static NodeRef constant(const QVariant& value) {
        auto node = std::make_unique<Formula::Node>();
        node->constant = value;
        return node;
    }

    NodeRef choice() {
        if (++depth_ > 100) fail(QStringLiteral("too many parentheses"));
        NodeRef condition = binary(1);
        if (take(u'?')) {
            NodeRef yes = choice();
            expect(u':');
            condition = make(Operation::Choose, std::move(condition), std::move(yes), choice());
        }
        --depth_;
        return condition;
    }

    const OperatorInfo* nextOperator() {
        peek();
        for (const OperatorInfo& candidate : operators)
            if (QStringView(text_).mid(at_).startsWith(candidate.text)) return &candidate;
        return nullptr;
    }

    NodeRef binary(int strength) {
        NodeRef left = unary();
        while (const OperatorInfo* next = nextOperator()) {
            if (next->strength < strength) break;
            if (++operators_ > 1000) fail(QStringLiteral("the formula is too long")); // each lies within the next
            at_ += next->text.size();
            left = make(next->operation, std::move(left), binary(next->strength + 1));
        }
        return left;
    }

    NodeRef unary() {
        if (++depth_ > 100) fail(QStringLiteral("too many signs"));
        NodeRef result;
        if (take(u'!'))
            result = make(Operation::Not, unary());
        else if (take(u'-'))
            result = make(Operation::Negative, unary());
        else
            result = primary();
        --depth_;
        return result;
    }

    NodeRef primary() {
        const QChar next = peek();
        if (take(u'(')) {
            NodeRef inside = choice();
            expect(u')');
            return inside;
        }
        if (next == u'\'' || next == u'"') return quoted();
        if (next.isDigit() || next == u'.') return number();
        if (next.isLetter() || next == u'_') return name();
        fail(next.isNull() ? QStringLiteral("something is missing at the end")
                           : QStringLiteral("unexpected \"%1\"").arg(next));
    }

    NodeRef quoted() {
        const QChar quote = text_[at_++];
        const qsizetype end = text_.indexOf(quote, at_);
        if (end < 0) fail(QStringLiteral("the text does not end"));
        const QString content = text_.mid(at_, end - at_);
        at_ = end + 1;
        return constant(content);
    }

    NodeRef number() {
        const qsizetype begin = at_;
        while (at_ < text_.size() && (text_[at_].isDigit() || text_[at_] == u'.')) ++at_;
        bool isNumber = false;
        const double value = QStringView(text_).mid(begin, at_ - begin).toDouble(&isNumber);
        if (!isNumber) fail(QStringLiteral("this is no number"));
        return constant(value);
    }

    NodeRef name() {
        const qsizetype begin = at_;
        while (at_ < text_.size() && (text_[at_].isLetterOrNumber() || text_[at_] == u'_' || text_[at_] == u'.')) ++at_;
        const QString word = text_.mid(begin, at_ - begin);
        if (peek() == u'(') return call(word);
        if (word == u"true" || word == u"false") return constant(word == u"true");
        auto node = std::make_unique<Formula::Node>();
        node->operation = Operation::Name;
        node->name = int(names.indexOf(word));
        if (node->name < 0) {
            node->name = int(names.size());
            names.append(word);
        }
        return node;
    }

    NodeRef call(const QString& word) {
        auto node = std::make_unique<Formula::Node>();
        node->operation = Operation::Call;
        for (const FormulaFunction& function : formulaFunctions())
            if (word == QLatin1String(function.name)) node->function = &function;
        if (!node->function) fail(QStringLiteral("there is no function %1").arg(word));
        expect(u'(');
        if (!take(u')')) {
            do node->operands.push_back(choice());
            while (take(u','));
            expect(u')');
        }
        const int count = int(node->operands.size());
        if (count < node->function->fewest || count > node->function->most)
            fail(QStringLiteral("%1 takes %2").arg(word, QLatin1String(node->function->help)));
        return node;
    }

    const QString& text_;
    qsizetype at_ = 0;
    int depth_ = 0, operators_ = 0;
};

} // namespace

Result<Formula> Formula::parse(const QString& text) {
    Parser parser(text);
    Formula formula;
    try {
        formula.root_ = parser.parseAll();
    } catch (const SyntaxError& error) {
        return Error::describing(
            CocoaErrorDomain, 3840,
            QStringLiteral("%1, at character %2 of \"%3\"").arg(error.what).arg(error.at + 1).arg(text));
    }
    formula.names_ = parser.names;
    return formula;
}

QVariant Formula::evaluate(const std::vector<QVariant>& values) const {
    return root_->evaluate(values);
}

} // namespace vela
