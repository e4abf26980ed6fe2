#pragma once

#include "platform/object/Result.h"

#include <QIcon>
#include <QPointer>
#include <QWidget>
#include <functional>
#include <optional>

namespace vela {

// A question or message to the user. Main thread only. Without a display, and in tests, an answerer answers it.
class Alert {
public:
    enum Style { Warning = 0, Informational = 1, Critical = 2 };
    // What the buttons answer, from the first on.
    enum Response { FirstButton = 1000, SecondButton = 1001, ThirdButton = 1002 };

    Alert() = default;
    Alert(const QString& message, const QString& information, const QStringList& buttons = {QStringLiteral("OK")})
        : messageText(message), informativeText(information), buttons(buttons) {}
    // Texts and buttons as the error has them.
    static Alert forError(const Error& error);

    QString messageText, informativeText;
    QStringList buttons;
    Style style = Warning;
    QIcon icon;
    // The buttons that Return and Escape press. By default the first, and one titled "Cancel".
    std::optional<int> defaultButton, cancelButton;
    // When both are the same, Return wins; an index that does not exist leaves the key without a button.
    void setDefaultButtonIndex(int defaultIndex, int cancelIndex);
    // A check box "Do not show this message again", and its state afterwards.
    bool showsSuppressionButton = false;
    bool isSuppressed = false;
    QString suppressionTitle;
    // Shown between text and buttons, and gets the focus. The alert takes it over.
    QPointer<QWidget> accessoryView;
    std::function<void()> help; // shows a help button
    bool holdsUp = true;        // the window on which `beginSheet` shows it

    // Tells or asks the user right after they did something, on the window in which that was: it waits for the answer,
    // all others go on. The handler is called once. What may come by itself is shown by `beginSheet`.
    void show(std::function<void(int response)> answered = {});
    // The same, returning when a button is pressed. Alerts that wait so return the last one first: nothing that matters
    // may follow while a show is open.
    int runModal();
    // After `runModal`: the application quit, or the window went, before the user answered.
    bool isUnanswered = false;
    // Shows it on the window, which waits for the answer, and returns; the handler is called once. Without a window it
    // stands by itself, above whichever window is in front, and holds up none. Either takes the keyboard from no window
    // but its own. Answers what is shown.
    QWidget* beginSheet(QWidget* window, std::function<void(int response, bool isSuppressed)> handler);
    // Takes back what `beginSheet` shows, if that is still there. Its handler is not called any more.
    static void withdraw(const QPointer<QWidget>& shown);

    // Answers in the user's place, on a later turn: a response, or none to show it. May fill in the accessory view.
    using Answerer = std::function<std::optional<int>(Alert&)>;
    // Answers the one before.
    static Answerer setAnswerer(Answerer answerer);

private:
    class Dialog;
    std::optional<int> answered();
    int defaultIndex() const;
    int cancelIndex() const;
    int harmlessIndex() const; // the button that counts when nobody answers
};

// Whether windows can be shown to somebody. Tests that press buttons of windows off screen say so.
bool hasDisplay();
void setHasDisplay(bool has);

} // namespace vela
