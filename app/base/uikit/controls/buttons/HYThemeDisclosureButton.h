#pragma once

#include "platform/ui/Button.h"

namespace vela {

// A title that can be pressed, without anything around it. Only tests use this.
class HYThemeDisclosureButton : public Button {
    Q_OBJECT
public:
    explicit HYThemeDisclosureButton(const QString& title = {}, const QString& action = {}, QWidget* parent = nullptr);

protected:
    void paintEvent(QPaintEvent*) override;
};

// The header of a group: a bar across the pane that tells "Show" or "Hide" under the pointer, in the colour of its live
// state. The state is on while the group is open. Only tests use this.
class HYThemeDisclosureGroupButton : public Button {
    Q_OBJECT
public:
    explicit HYThemeDisclosureGroupButton(const QString& title = {}, const QString& action = {},
                                          QWidget* parent = nullptr);
    void setLiveState(int liveState);
    int liveState() const { return liveState_; }
    QSize sizeHint() const override;

protected:
    void paintEvent(QPaintEvent*) override;

private:
    int liveState_ = 0;
};

} // namespace vela
