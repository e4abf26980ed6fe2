#pragma once

#include <QWidget>

class QAbstractScrollArea;

namespace vela {

// Frames a list that has the keyboard, once Tab has brought it there: its rows look the same without it. After a click
// into the list nobody asks where the keyboard is. The list owns it.
class KeyboardFrame : public QWidget {
    Q_OBJECT
public:
    explicit KeyboardFrame(QAbstractScrollArea* list);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void paintEvent(QPaintEvent*) override;

private:
    bool isByTab_ = false;
};

} // namespace vela
