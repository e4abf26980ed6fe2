#pragma once

#include <QWidget>

class QHBoxLayout;

namespace vela {

// An entry of a toolbar: a view with its limits and, when it has one, a label below.
class ToolbarItem : public QWidget {
    Q_OBJECT
public:
    explicit ToolbarItem(QWidget* view, const QString& label = {}, QWidget* parent = nullptr);
    QWidget* view() const { return view_; }
    void setMinSize(const QSize& size);
    void setMaxSize(const QSize& size);

private:
    QWidget* const view_;
};

// The bar at the top of a window. Its entries keep their order and are not changed by the user.
class Toolbar : public QWidget {
    Q_OBJECT
public:
    explicit Toolbar(QWidget* parent = nullptr);
    ToolbarItem* addItem(QWidget* view, const QString& label = {});
    void addItem(ToolbarItem* item);
    void addFlexibleSpace();

protected:
    void paintEvent(QPaintEvent*) override;

private:
    QHBoxLayout* const row_;
};

} // namespace vela
