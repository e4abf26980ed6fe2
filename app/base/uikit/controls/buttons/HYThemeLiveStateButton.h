#pragma once

#include "app/base/uikit/controls/buttons/HYThemeButton.h"

namespace vela {

// A button whose title shows a live state.
class HYThemeLiveStateButton : public HYThemeButton {
    Q_OBJECT
public:
    explicit HYThemeLiveStateButton(const QString& title = {}, const QString& action = {}, QWidget* parent = nullptr);

    virtual void setLiveState(int liveState); // an HYLiveState
    int liveState() const { return liveState_; }
    // Without a set-up the title is hardly seen while the state is off.
    void setIsSetup(bool isSetup);
    bool isSetup() const { return isSetup_; }

protected:
    QColor titleColor(const HYTheme& theme) const override;
    QColor imageColor(const HYTheme& theme) const override { return titleColor(theme); }
    QColor bezelColor(const HYTheme& theme) const override;

private:
    int liveState_ = 0;
    bool isSetup_ = false;
};

// The "Live" button: filled with the colour of the state.
class HYThemeLiveButton : public HYThemeButton {
    Q_OBJECT
public:
    explicit HYThemeLiveButton(const QString& action = {}, QWidget* parent = nullptr);
    void setLiveState(int liveState);
    int liveState() const { return liveState_; }
    QSize sizeHint() const override { return {44, 20}; }

protected:
    void paintEvent(QPaintEvent*) override;

private:
    int liveState_ = 0;
};

} // namespace vela
