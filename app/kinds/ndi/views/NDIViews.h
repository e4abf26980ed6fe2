#pragma once

#include <QStringList>

class QTableWidget;

// What the views of NDI share.

namespace vela {

class Form;
class HYNDISenderSettings;

// A table whose rows are selected whole.
QTableWidget* makeTextTable(const QStringList& headings);
void fillTextTable(QTableWidget* table, const QList<QStringList>& rows);

// For a form that is bound to these settings, which outlive it.
void addFailsafeChooser(Form& form, HYNDISenderSettings& settings);

} // namespace vela
