#pragma once

#include <qnamespace.h>

class QWidget;

namespace vela {

// Who gets a key. These are the whole rules, and the guide tells users the same:
//
// - What is typed into a field goes there, until Return, Escape or a click elsewhere ends it. A web page keeps the
//   keyboard until a click elsewhere.
// - What is typed right after a click beside a field was meant for that, and does nothing.
// - Delete right after Return or Escape was meant for the text, and deletes nothing that a list has selected.
// - Any other plain key is a hot key of the show in front. Lists, and controls that Tab has reached, keep the keys that
//   move, Space, Return, Delete and "+".
// - Function keys, Page Up, Page Down and those with Ctrl, Alt or Super go to the menu, then to all shows. A question
//   keeps the menu closed.
// - Return and Escape act once, however long they are held: what they open or uncover is for another press.

// What has the keyboard in the window where a key is pressed.
enum class KeyHolder {
    Nothing, // the window itself, or a picture
    Control, // a list, button, knob or menu
    Resumed, // such a one, which got the keyboard back when a text was finished
    Line,    // a text of one line, or a number
    Text,    // one of several lines
    Page,    // of the web, which may want any key
    Missed,  // none, but what is typed was meant for a field
    Grabber, // wants every key for a moment
};
KeyHolder keyHolderOf(const QWidget* focused);
// Whether letters are text there.
bool isTyping(KeyHolder holder);

// The user has missed a field, or it went while he typed: what he types would be hot keys. From now on that has the
// holder `Missed`, until he pauses or clicks.
void holdTyping();
void endHoldOfTyping();
// Before a view goes or is disabled: the user may be in the middle of a word there. It counts as far as it is typed,
// though half a number doesn't, and the rest is held. Whoever has just given a command has finished what he typed.
void endTypingIn(const QWidget& view);

// To be told of each key, with who had the keyboard: a finished text leaves the holder `Resumed` until the user moves
// in there or clicks.
void followTyping(QKeyCombination pressed, KeyHolder holder);

enum class KeyWindow { OfShow, Question, Other };

enum class KeyRoute {
    Nobody,
    Holder,
    Show,            // the one in front
    HolderAndShow,   // pictures hear of each key
    MenuThenHolder,  // a held key, which repeats only the commands that step
    MenuThenShows,   // all of them, and the holder when nobody wanted it
    HolderThenShows, // all of them, when the holder leaves it over
};
KeyRoute routeOfKey(QKeyCombination pressed, bool isHeld, KeyHolder holder, KeyWindow window);

// Whether that key finishes what is typed, when the holder has had it.
bool endsTyping(QKeyCombination pressed, KeyHolder holder);

} // namespace vela
