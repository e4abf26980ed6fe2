#include "app/remote/control/surfaces/HYRemoteSurface.h"

#include "app/remote/control/surfaces/HYRemoteSurfaceManager.h"
#include "app/remote/control/surfaces/HYRemoteSurfaceWebViewInteractor.h"
#include "app/remote/control/surfaces/PrintLine.h"
#include "platform/data/Values.h"

namespace vela {

namespace {

using Button = HYRemoteSurface::Button;
using Subscriber = HYRemoteSurfaceChangeSubscriber;

std::optional<qint64> wholeNumber(const QVariant& value) {
    const auto number = integerValue(value);
    return number && double(*number) == doubleValue(value) ? number : std::nullopt;
}

QVariantMap canvasOf(const QVariantMap& record) {
    return mapValue(record.value("canvas")).value_or(QVariantMap());
}

QDateTime creationDate(const QVariantMap& canvas) {
    return QDateTime::fromString(stringValue(canvas.value("createdAt")).value_or(""), "yyyy-MM-dd'T'HH:mm:ss.zzzt");
}

QString describe(const Button& button) {
    return QStringLiteral("Button(x: %1, y: %2, width: %3, height: %4, liveState: %5, text: \"%6\")")
        .arg(button.x)
        .arg(button.y)
        .arg(button.width)
        .arg(button.height)
        .arg(int(button.liveState))
        .arg(button.text);
}

} // namespace

std::optional<Button> Button::fromDictionary(const QVariantMap& dictionary) {
    const auto number = [&](const char* key) { return wholeNumber(dictionary.value(key)); };
    const auto x = number("x"), y = number("y"), width = number("width"), height = number("height");
    const auto state = number("liveState");
    const auto text = stringValue(dictionary.value("text"));
    if (!x || !y || !width || !height || !text || !state) return {};
    if (*state < 0 || *state > int(HYLiveState::LiveShutdown)) return {};
    return Button{*x, *y, *width, *height, *text, HYLiveState(*state)};
}

bool Button::covers(qint64 column, qint64 row) const {
    const auto spans = [](qint64 first, qint64 count, qint64 cell) {
        qint64 end = 0;
        return !__builtin_add_overflow(first, count, &end) && first <= cell && cell < end;
    };
    return spans(x, width, column) && spans(y, height, row);
}

Ref<HYRemoteSurface> HYRemoteSurface::fromRecord(const QVariantMap& record,
                                                 const Ref<HYRemoteSurfaceManager>& manager) {
    const QVariantMap canvas = canvasOf(record);
    const auto identifier = stringValue(canvas.value("id"));
    if (!identifier) return nullptr;
    const auto surface = make<HYRemoteSurface>(*identifier, creationDate(canvas), manager);
    return surface->updateProperties(record) ? surface : nullptr;
}

HYRemoteSurface::HYRemoteSurface(const QString& identifier, const QDateTime& createdAt,
                                 const Ref<HYRemoteSurfaceManager>& manager)
    : identifier(identifier), createdAt(createdAt), manager(manager) {}

bool HYRemoteSurface::updateProperties(const QVariantMap& record) {
    const QVariantMap canvas = canvasOf(record);
    const auto columns = wholeNumber(canvas.value("gridWidth")), rows = wholeNumber(canvas.value("gridHeight"));
    if (!columns || !rows || !creationDate(canvas).isValid()) return false;
    const QString title = stringValue(canvas.value("title")).value_or("Untitled Control Surface");
    if (title != name()) name = title;
    if (*columns != width()) width = *columns;
    if (*rows != height()) height = *rows;
    return true;
}

QUrl HYRemoteSurface::httpURL() const {
    const auto owner = manager.lock();
    const QUrl base = owner ? owner->baseURL() : QUrl();
    return base.isEmpty() ? base : QUrl::fromEncoded(base.toEncoded() + '/' + QUrl::toPercentEncoding(identifier));
}

std::optional<Button> HYRemoteSurface::buttonAt(qint64 x, qint64 y) const {
    const auto found = std::ranges::find_if(buttons_, [&](const Button& button) { return button.covers(x, y); });
    return found == buttons_.end() ? std::nullopt : std::optional(*found);
}

void HYRemoteSurface::setButtons(const QList<Button>& buttons) {
    handleButtonChange(std::exchange(buttons_, buttons), buttons);
    removeSubscriber(nullptr);
}

void HYRemoteSurface::handleButtonChange(QList<Button> before, const QList<Button>& now) {
    if (before.isEmpty() && !now.isEmpty()) {
        tell([&](Subscriber& subscriber) { subscriber.didLoadButtons(now); });
        QStringList texts;
        std::ranges::transform(now, std::back_inserter(texts), describe);
        return printLine("Loaded buttons [" + texts.join(", ") + ']');
    }
    QList<Button> changed, added;
    for (const Button& button : now) {
        const auto hasItsCells = [&](const Button& old) {
            return old.x == button.x && old.y == button.y && old.width == button.width && old.height == button.height;
        };
        const auto old = std::ranges::find_if(before, hasItsCells);
        if (old == before.end()) {
            added.append(button);
            continue;
        }
        if (*old != button) changed.append(button);
        before.removeAll(Button(*old));
    }
    const auto report = [this](const QList<Button>& buttons, void (Subscriber::*call)(const Button&),
                               const char* line) {
        for (const Button& button : buttons) {
            tell([&](Subscriber& subscriber) { (subscriber.*call)(button); });
            printLine(line + describe(button));
        }
    };
    report(before, &Subscriber::didRemoveButton, "Removed button ");
    report(changed, &Subscriber::didChangeButton, "Changed button ");
    report(added, &Subscriber::didAddButton, "Added button ");
}

void HYRemoteSurface::tell(const std::function<void(Subscriber&)>& report) {
    for (const auto& weak : QList(subscribers_))
        if (const auto subscriber = weak.lock()) report(*subscriber);
}

void HYRemoteSurface::addSubscriber(const Ref<Subscriber>& subscriber) {
    subscribers_.append(subscriber);
    if (!interactor_) interactor_ = make<HYRemoteSurfaceWebViewInteractor>(refOf(this));
}

// Subscribers that are gone go too.
void HYRemoteSurface::removeSubscriber(const Subscriber* subscriber) {
    subscribers_.removeIf([&](const auto& weak) { return weak.expired() || weak.lock().get() == subscriber; });
    if (!subscribers_.isEmpty() || !interactor_) return;
    std::exchange(interactor_, nullptr)->stop();
    buttons_.clear(); // nobody keeps their states true any more
}

} // namespace vela
