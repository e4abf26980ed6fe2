#pragma once

#include <QSplitter>

namespace vela {

// Views side by side with a thin line between, which can be grabbed some way to either side of it.
class SplitView : public QSplitter {
    Q_OBJECT
public:
    explicit SplitView(Qt::Orientation orientation = Qt::Horizontal, QWidget* parent = nullptr);

protected:
    QSplitterHandle* createHandle() override;
};

} // namespace vela
