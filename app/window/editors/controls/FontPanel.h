#pragma once

#include <QWidget>
#include <functional>

class QListWidget;

namespace vela {

// Lets the user pick an installed font by family and face. It stays above the window of its parent, and each choice
// counts at once. Fonts are named as compositions name them.
class FontPanel : public QWidget {
    Q_OBJECT
public:
    // Closes the one that was open before. It is freed when it closes.
    FontPanel(QWidget* parent, const QString& fontName);

    // The font of that name, in the size of `base`.
    static QFont fontNamed(const QString& name, QFont base);

Q_SIGNALS:
    void fontPicked(const QString& name);

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    void showFaces(const QString& family, const QString& style);
    void tellChoice();

    QListWidget *const families_, *const faces_;
};

} // namespace vela
