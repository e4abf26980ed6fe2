#pragma once

class QEvent;
class QWidget;

namespace vela {

// Whether an event of the mouse is meant for the view that is about to get it; else it is to go nowhere. To be asked
// about each event of a view, once. Two kinds of clicks are about something that is not there any more:
//
// - Nobody reacts at once. A press right after something has moved, opened or closed below a hand that rests is about
//   what was there before.
// - The second half of a double click is for the control that had the first, not for what that one has uncovered, as
//   when it closed a question.
bool isMeantFor(const QWidget& view, const QEvent& event);

// The rows of a list move, maybe by themselves. Windows need not tell.
void noteMoves();

// A double click there is a single one. For what may be about the next of several things after the first half.
void takeDoubleClicksAsOne(QWidget& control);

} // namespace vela
