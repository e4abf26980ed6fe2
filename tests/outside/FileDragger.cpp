// vela_file_dragger FILE…: a small window from which these files can be dragged, as from a file manager.
#include <QApplication>
#include <QDrag>
#include <QLabel>
#include <QMimeData>
#include <QUrl>

namespace {

class FileDragger : public QLabel {
protected:
    void mouseMoveEvent(QMouseEvent*) override {
        QList<QUrl> urls;
        for (const QString& path : QApplication::arguments().mid(1)) urls.append(QUrl::fromLocalFile(path));
        auto* drag = new QDrag(this);
        drag->setMimeData(new QMimeData);
        drag->mimeData()->setUrls(urls);
        drag->exec(Qt::CopyAction | Qt::MoveAction | Qt::LinkAction, Qt::CopyAction);
    }
};

} // namespace

int main(int argc, char** argv) {
    QApplication application(argc, argv);
    FileDragger window;
    window.setWindowTitle("Files to drag");
    window.setText("Drag from here");
    window.resize(120, 60);
    window.show();
    return application.exec();
}
