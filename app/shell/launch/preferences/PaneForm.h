#pragma once

class QFormLayout;
class QLabel;
class QString;
class QWidget;

namespace vela {

// What panes of the preferences are laid out with: labels at the left, settings beside them.
QFormLayout* makePaneForm(QWidget* view);
// A smaller text that explains the setting above it.
QLabel* makeExplanation(const QString& text);

} // namespace vela
