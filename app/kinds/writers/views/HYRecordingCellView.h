#pragma once

#include <QUrl>
#include <QWidget>

namespace vela {

// One recent recording: its name, size and length. Its buttons, which send the URL of its last file, show under the
// pointer.
class HYRecordingCellView : public QWidget {
public:
    explicit HYRecordingCellView(const QList<QUrl>& files);

protected:
    void enterEvent(QEnterEvent*) override { buttons_->show(); }
    void leaveEvent(QEvent*) override { buttons_->hide(); }

private:
    QWidget* const buttons_;
};

} // namespace vela
