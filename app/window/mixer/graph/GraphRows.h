#pragma once

#include <QWidget>
#include <functional>

namespace vela {

// Rows of labels and values, and groups of them, one below the other. The column of labels fits the longest.
class GraphRows : public QWidget {
public:
    enum class Style { Plain, Headline, Small };
    GraphRows();

    void addRow(const QString& label, const QString& value, Style style = Style::Small);
    void addHeadline(const QString& text);
    void addGap();
    void addDivider();
    // `fill` runs each time that the group opens.
    void addGroup(const QString& title, bool isExpanded, std::function<void(GraphRows&)> fill);

private:
    QList<QWidget*> labels_;
    int labelWidth_ = 96;
};

} // namespace vela
