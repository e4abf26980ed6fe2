#pragma once

#include "app/core/document/ShowTroubles.h"
#include "platform/threads/Queue.h"
#include "platform/ui/ViewController.h"

class QLabel;

namespace vela {

class Button;
class HYPerformanceMeter;
class Popover;
class Show;
class SpokenNotice;

// The middle of the toolbar: the show's title or, while it runs, its clock; how busy the program's engine is, and a
// sign while anything is wrong with the show, which opens the list of it.
class HYShowStatusViewController : public ViewController {
public:
    explicit HYShowStatusViewController(const Ref<Show>& document) : document_(document) {}
    void cleanup();

    // The time as text; its colons blink once a second.
    static QString clockText(double seconds);

protected:
    QWidget* loadView() override;
    void viewDidLoad() override;

private:
    void updateTitle();
    void updateTroubles();
    void showStateDidChange();
    void updateShowTimer();

    const Weak<Show> document_;
    QLabel *showNameView_ = nullptr, *showTimerView_ = nullptr;
    Button* troubleSign_ = nullptr;
    QWidget* thermometer_ = nullptr;
    Ref<Popover> troubleList_;
    SpokenNotice* spoken_ = nullptr;
    NamedTroubles told_;
    HYPerformanceMeter* renderPerformanceMeter_ = nullptr;
    Timer showTimer_;
    std::vector<Token> observations_;
};

} // namespace vela
