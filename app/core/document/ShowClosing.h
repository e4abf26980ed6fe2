#pragma once

#include "app/core/document/Agreement.h"
#include "platform/threads/Queue.h"

#include <QPointer>
#include <QWidget>
#include <functional>
#include <vector>

namespace vela {

class Alert;
class HYDocument;

// Asks the user what has to be asked before one show goes: it may be on air, have changes that are not saved, or lie on
// a disk that does not answer. Everything else goes on meanwhile, so what can be lost is asked about last, and what has
// begun since it was asked about is asked about, too. Main thread.
class ShowClosing {
public:
    using Answer = std::function<void(bool mayClose)>;
    enum Purpose { Close, Quit, Revert };

    explicit ShowClosing(HYDocument& document) : document_(document) {}

    // Who asks while the user is being asked gets the same answer. Whoever closes a show that was to be reverted is
    // asked anew, and it is not.
    void ask(Purpose purpose, Answer then);

private:
    // For what hears of something later: keeps the show, and does nothing when the user is asked no more.
    template <typename Handler> auto whileAsking(Handler handler);
    void goOn();
    void finish(bool mayClose);
    void askUser(const Alert& alert, const std::function<void(int response)>& answered);
    void askAboutChanges();
    void askAboutReverting();
    void loseChanges(bool may);
    void save();
    // Shows how far the save is for which the user has to wait, and calls `ended` when none is under way any more.
    void watchSaving(std::function<void()> ended);
    void stopWatching();
    void lookAtSave();
    void showProgress(double saved);
    void askAboutSilentDisk();
    QString textOfKeeping() const; // on a button
    void keepCopy();               // unless the user wants to stay on air
    void leaveSave();

    HYDocument& document_; // has this one
    std::vector<Answer> waiting_;
    int round_ = 0; // of questions
    Purpose purpose_ = Close;
    RunningParts mayEnd_; // of what the user was told that it runs
    bool mayLoseChanges_ = false, mayLeaveSave_ = false;
    Timer looks_;
    std::function<void()> saveEnded_;
    QPointer<QWidget> progress_;
    Seconds silence_{0}; // of the disk
};

} // namespace vela
