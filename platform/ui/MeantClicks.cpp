#include "platform/ui/MeantClicks.h"

#include <QDeadlineTimer>
#include <QMouseEvent>
#include <QWidget>

namespace vela {

namespace {

constexpr int reaction = 700;  // milliseconds: nobody is quicker
constexpr int restingHand = 8; // pixels that it may tremble
constexpr char takesOne[] = "velaTakesDoubleClicksAsOne";

struct Hand {
    const QWidget* control = nullptr; // only to be compared: it may have gone; null when nobody knows
    QPoint place = {};
    bool restsAt(const QPoint& other) const { return (other - place).manhattanLength() <= restingHand; }
};
Hand hand, handBefore; // now, and when things began to move
QDeadlineTimer surpriseEnds(0);
const QWidget* pressed = nullptr;
bool isRefused = false; // until the release

// What keys can't reach, as a name or a picture, is a part of the list or window that it lies on.
const QWidget* controlOf(const QWidget* view) {
    while (!view->isWindow() && view->focusPolicy() == Qt::NoFocus) view = view->parentWidget();
    return view;
}

bool isPressMeant(const QMouseEvent& press) {
    const bool isOfOther = pressed && pressed != hand.control;
    if (press.type() == QEvent::MouseButtonDblClick && (isOfOther || hand.control->property(takesOne).toBool()))
        return false;
    return surpriseEnds.hasExpired() || handBefore.control == hand.control;
}

} // namespace

bool isMeantFor(const QWidget& view, const QEvent& event) {
    const QEvent::Type type = event.type();
    if (type == QEvent::Wheel) hand = handBefore = {}; // what moves then is moved by the hand
    const bool comesOrGoes = (type == QEvent::Show || type == QEvent::Hide) && view.isWindow();
    // Menus don't do so by themselves, and a tip takes no clicks.
    if (comesOrGoes && view.windowType() != Qt::Popup && view.windowType() != Qt::ToolTip) noteMoves();
    const bool isPress = type == QEvent::MouseButtonPress || type == QEvent::MouseButtonDblClick;
    const bool isOfHand = isPress || type == QEvent::MouseButtonRelease || type == QEvent::MouseMove;
    if (!isOfHand || !event.spontaneous()) return true; // a composition may click in a page
    const auto& mouse = static_cast<const QMouseEvent&>(event);
    hand = {controlOf(&view), mouse.globalPosition().toPoint()};
    // It goes elsewhere, and looks where.
    if (!handBefore.restsAt(hand.place)) surpriseEnds.setRemainingTime(0);
    // Not a further button, while something is dragged.
    if (isPress && mouse.buttons() == mouse.button()) {
        isRefused = !isPressMeant(mouse);
        // One beside the view that gets it only closes a menu.
        pressed = view.rect().contains(mouse.position().toPoint()) ? hand.control : nullptr;
        surpriseEnds.setRemainingTime(0); // whoever presses again has looked
    }
    const bool wasRefused = isRefused;
    if (!mouse.buttons()) isRefused = false;
    return !wasRefused;
}

// From then on only the next event of the hand tells what is below it. That may have been there for long when something
// moves again, maybe elsewhere.
void noteMoves() {
    const Hand before = hand;
    hand.control = nullptr;
    if (!before.control) return;
    handBefore = before;
    surpriseEnds.setRemainingTime(reaction);
}

void takeDoubleClicksAsOne(QWidget& control) {
    control.setProperty(takesOne, true);
}

} // namespace vela
