#pragma once

#include <QSplitter>

namespace vela {

// Views side by side with a thin line between, which can be grabbed some way to either side of it. The places of the
// lines are remembered by name.
class SplitView : public QSplitter {
    Q_OBJECT
public:
    explicit SplitView(Qt::Orientation orientation = Qt::Horizontal, QWidget* parent = nullptr);

    void setDividerThickness(int points);
    void setAutosaveName(const QString& name);
    void setCollapsed(int view, bool collapsed);
    bool isCollapsed(int view) const { return sizes().value(view) == 0; }

protected:
    QSplitterHandle* createHandle() override;

private:
    QList<int> sizesBefore_; // of collapsed views
};

} // namespace vela
