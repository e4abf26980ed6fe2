#pragma once

#include "app/base/uikit/controls/panes/HYHeightCollapsibleViewController.h"
#include "platform/threads/Queue.h"

namespace vela {

class HYAudioProvider;
class HYWriterOutputDestination;
class StatusLine;

// The role of the view that an output shows while it runs.
inline const QString StatusRole = QStringLiteral("status");

// The base of those views. They are brought up to date each second, while they are shown.
class OutputStatusViewController : public HYHeightCollapsibleViewController {
protected:
    virtual void updateStatus() = 0;
    void viewDidLoad() override { updateStatus(); }
    void viewWillAppear() override;
    void viewDidDisappear() override { timer_.cancel(); }
    // The gravest of the output's troubles; "Normal." means that there is none.
    static void showState(StatusLine& line, const HYWriterOutputDestination& output);
    // That of one subject alone.
    static void showTrouble(StatusLine& line, const HYWriterOutputDestination& output, const QString& subject);
    // Follows the provider's choice of a mix.
    static QWidget* levelMeter(const Ref<HYAudioProvider>& provider);

private:
    Timer timer_;
};

// A dot in the colour of a state, and what there is to say about it.
class StatusLine : public QWidget {
public:
    enum class State { None, Available, PartiallyAvailable, Unavailable };
    explicit StatusLine(const QString& name);
    void setStatus(State state, const QString& message);

protected:
    void paintEvent(QPaintEvent*) override;

private:
    QLabel* const message_;
    State state_ = State::None;
};

} // namespace vela
