#pragma once

#include "app/base/shell/events/Troubles.h"

#include <QWidget>

namespace vela {

class Button;
class WarningRow;

// Shows what is wrong with something, a row for each: with the button that mends it, and a cross on what calls for the
// user. Notes without a button are left out; without anything else it is hidden.
class TroubleRows : public QWidget {
    Q_OBJECT
public:
    explicit TroubleRows(const Ref<Troubles>& troubles, QWidget* parent);

private:
    struct Row {
        WarningRow* view;
        Button* remedy;
    };
    void update();
    Row addRow();

    const Ref<Troubles> troubles_;
    QList<Trouble> shown_;
    QList<Row> rows_; // those beyond the troubles are hidden
    Token token_;
};

} // namespace vela
