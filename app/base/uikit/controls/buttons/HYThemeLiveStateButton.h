#pragma once

#include "app/base/uikit/controls/buttons/HYThemeButton.h"
#include "app/base/uikit/values/SeenState.h"

namespace vela {

// Shows a live state and switches it. A press is about what was seen: "on" or "off", never "the other way".
class LiveSwitch : public HYThemeButton {
    Q_OBJECT
public:
    explicit LiveSwitch(const QString& title = {}, const QString& action = {}, QWidget* parent = nullptr);

    virtual void setLiveState(int liveState); // an HYLiveState
    int liveState() const { return state_.shown(); }
    // While it is clicked: the state that this is about, and whether it asks for "on". What goes off is to come back.
    int pressedState() const { return pressedState_; }
    bool isPressedForOn() const;
    // When that click began, in the host's seconds: for what knows by itself which state was seen.
    double pressedAt() const { return pressedAt_; }

private:
    SeenState<int> state_;
    int pressedState_ = 0;
    double pressedAt_ = 0;
};

// A button whose title shows a live state.
class HYThemeLiveStateButton : public LiveSwitch {
    Q_OBJECT
public:
    explicit HYThemeLiveStateButton(const QString& title = {}, const QString& action = {}, QWidget* parent = nullptr);

    // Without a set-up the title is hardly seen while the state is off.
    void setIsSetup(bool isSetup); // only tests call it
    bool isSetup() const { return isSetup_; }

protected:
    QColor titleColor(const HYTheme& theme) const override;
    QColor imageColor(const HYTheme& theme) const override { return titleColor(theme); }
    QColor bezelColor(const HYTheme& theme) const override;

private:
    bool isSetup_ = false;
};

// The "Live" button: filled with the colour of the state.
class HYThemeLiveButton : public LiveSwitch {
    Q_OBJECT
public:
    explicit HYThemeLiveButton(const QString& action = {}, QWidget* parent = nullptr);
    void setLiveState(int liveState) override;
    QSize sizeHint() const override { return {44, 20}; }

protected:
    void paintEvent(QPaintEvent*) override;
};

} // namespace vela
