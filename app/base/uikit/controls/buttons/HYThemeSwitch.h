#pragma once

#include "app/base/uikit/controls/buttons/HYButtonWithContextMenu.h"

namespace vela {

// An on/off switch. Its action is sent after it has changed.
class HYThemeSwitch : public HYButtonWithContextMenu {
    Q_OBJECT
public:
    explicit HYThemeSwitch(const QString& action = {}, QWidget* parent = nullptr);
    QSize sizeHint() const override { return {40, 24}; }

protected:
    void paintEvent(QPaintEvent*) override;
};

} // namespace vela
