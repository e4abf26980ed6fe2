#pragma once

#include <QWidget>

namespace vela {

// Tells something to who hears the window instead of seeing it, wherever the keyboard is: screen readers read it out
// at once. Nothing of it can be seen.
class SpokenNotice : public QWidget {
    Q_OBJECT
public:
    explicit SpokenNotice(QWidget* parent);
    void tell(const QString& text);
};

} // namespace vela
