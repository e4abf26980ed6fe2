#pragma once

#include "app/base/uikit/controls/views/HYControlClickableView.h"

namespace vela {

class Button;
class Label;

// The name of a filter. Its buttons show under the pointer, and while the keyboard is in the row.
class HYSourceRepositoryFilterCellView : public HYMouseTrackingCellView {
    Q_OBJECT
public:
    explicit HYSourceRepositoryFilterCellView(QWidget* parent);
    void setTitle(const QString& title);

    Button *const settingsButton, *const removeButton;

protected:
    void mouseInsideDidChange() override { layOut(); }
    void resizeEvent(QResizeEvent*) override { layOut(); }
    void paintEvent(QPaintEvent*) override;
    bool eventFilter(QObject* button, QEvent* event) override;

private:
    void layOut();
    Label* const title_;
};

} // namespace vela
