#include "app/base/uikit/controls/values/Transformers.h"

#include "app/base/uikit/controls/images/ImageOperations.h"
#include "app/base/uikit/values/HYAudioMeterValues.h"
#include "app/base/uikit/values/HYLiveState.h"
#include "platform/data/Values.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Images.h"

#include <QDir>
#include <QFileInfo>
#include <cmath>

namespace vela {

namespace {

using Rule = std::function<QVariant(const QVariant&)>;

// A rule for numbers; anything else gives nothing.
Rule forNumbers(std::function<QVariant(double)> rule) {
    return [rule = std::move(rule)](const QVariant& value) {
        const auto number = doubleValue(value);
        return number ? rule(*number) : QVariant();
    };
}

QVariant lastComponent(const QVariant& value) {
    const QString path = value.toString();
    return value.isValid() && path.contains('/') && path.size() > 1 ? QFileInfo(QDir::cleanPath(path)).fileName()
                                                                    : value;
}

QVariant iconOfPath(const QVariant& value) {
    const QString path = value.toString();
    const QIcon icon = QDir::isAbsolutePath(path) ? iconForFile(path) : QIcon();
    return icon.isNull() ? QVariant() : QVariant(imageByResizingToSize(icon, {16, 16}));
}

QVariant centeredText(const QVariant& value) {
    const auto text = stringValue(value);
    return text ? "<div align=\"center\">" + text->toHtmlEscaped() + "</div>" : QString();
}

QVariant inParenthesis(const QVariant& value) {
    const QString text = stringValue(value).value_or(QString());
    return text.isEmpty() ? QVariant() : u'(' + text + u')';
}

QVariant withoutParenthesis(const QVariant& value) {
    const QString text = stringValue(value).value_or(QString());
    return text.size() > 2 && text.startsWith('(') && text.endsWith(')') ? QVariant(text.mid(1, text.size() - 2))
                                                                         : QVariant();
}

QVariant activityDot(double state) {
    switch (HYLiveState(int(state))) {
    case HYLiveState::Off:
    case HYLiveState::Preview:
        return grayDot();
    case HYLiveState::Live:
        return redDot();
    case HYLiveState::LiveShutdown:
        return yellowDot();
    default:
        return {};
    }
}

struct Tally {
    double state;
    QColor color;
    const char* image;
};
const Tally tallies[] = {{10, {113, 116, 114}, "Tally State In Use"},
                         {20, {122, 226, 153}, "Tally State Preview"},
                         {30, {251, 239, 115}, "Tally State Effect"},
                         {40, {223, 72, 80}, "Tally State Program"}};

QVariant tallyColor(double state) {
    for (const Tally& tally : tallies)
        if (tally.state == state) return tally.color;
    return {};
}

QVariant tallyImage(double state) {
    for (const Tally& tally : tallies)
        if (tally.state == state) return imageNamed(tally.image);
    return {};
}

const bool areRegistered = [] {
    const Rule isNull = forNumbers([](double number) { return qint64(number) == 0; });
    const Rule isNotNull = forNumbers([](double number) { return qint64(number) != 0; });
    const Rule favorite = forNumbers([](double number) {
        return number != 0 ? QStringLiteral("Remove from favorites") : QStringLiteral("Add to favorites");
    });
    ValueTransformer::add("NMLastComponentStringTransformer", {lastComponent, {}});
    ValueTransformer::add("NMStringPathToIconTransformer", {iconOfPath, {}});
    ValueTransformer::add("HYCenteredAttributedStringTransformer", {centeredText, {}});
    ValueTransformer::add("HYIsNullValueTransformer", {isNull, isNull});
    ValueTransformer::add("HYIsNotNullValueTransformer", {isNotNull, isNotNull});
    ValueTransformer::add("HYUserFavoriteToToolTipValueTransformer", {favorite, {}});
    ValueTransformer::add("HYLinearToQuadraticValueTransformer",
                          {forNumbers(linearToQuadraticSlope), forNumbers(quadraticToLinearSlope)});
    ValueTransformer::add("HYStringInParanthesisTransformer", {inParenthesis, withoutParenthesis});
    ValueTransformer::add("HYLiveStateToActivityDotValueTransformer", {forNumbers(activityDot), {}});
    ValueTransformer::add("HYTallyStateToColorTransformer", {forNumbers(tallyColor), {}});
    ValueTransformer::add("HYTallyStateToImageTransformer", {forNumbers(tallyImage), {}});
    return true;
}();

} // namespace

ValueTransformer HYOffsetAndScalingValueTransformer::transformerForSize(const QSizeF& size, bool y, float offset) {
    const float scale = float(0.5 * (y ? size.height() : size.width()));
    return {forNumbers([=](double value) { return int(std::lround((float(value) - offset) * scale)); }),
            forNumbers([=](double pixels) { return scale ? QVariant(float(pixels) / scale + offset) : QVariant(); })};
}

} // namespace vela
