#include <QApplication>
#include <QWidget>

// One empty window: what LaunchBench compares the application with.
int main(int argc, char** argv) {
    QApplication application(argc, argv);
    QWidget window;
    window.resize(480, 240);
    window.show();
    return application.exec();
}
