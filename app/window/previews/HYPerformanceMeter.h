#pragma once

#include "platform/object/Object.h"

#include <QWidget>

namespace vela {

// Six steps that tell how hard an engine or an output works.
class HYPerformanceMeter : public QWidget {
public:
    using QWidget::QWidget;
    // Anything with the key "workLoad", of which 1 is all the time that there is. Not kept; may be null.
    void setDelegate(const Ref<Object>& delegate);
    int level() const { return level_; } // 0 to 5
    QSize sizeHint() const override { return {24, 16}; }

protected:
    void paintEvent(QPaintEvent*) override;

private:
    void setLoad(double load);

    int level_ = 0;
    Token token_;
};

} // namespace vela
