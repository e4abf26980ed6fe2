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
    explicit TroubleRows(QWidget* parent = nullptr);
    // Follows that record, where the cross acknowledges.
    TroubleRows(const Ref<Troubles>& record, QWidget* parent);

    void setTroubles(const QList<Trouble>& troubles);

private:
    struct Row {
        WarningRow* view;
        Button* remedy;
    };
    Row addRow();

    Ref<Troubles> record_; // null for none
    QList<Trouble> shown_;
    QList<Row> rows_; // those beyond the troubles are hidden
    Token token_;
};

} // namespace vela
