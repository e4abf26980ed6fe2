// A volume that can be made to hang, as a network share does whose server is gone.
#pragma once

#include <QDir>
#include <QProcess>
#include <QTemporaryDir>

namespace vela::testing {

class SilentVolume {
public:
    // Shows the content of a folder of its own at another place. Not mounted where the system allows no such volumes:
    // the test is to be skipped then. With options of bindfs the volume refuses something, or is slow. `place` is where
    // the folders are made.
    explicit SilentVolume(const QStringList& options = {}, const QString& place = QDir::tempPath());
    ~SilentVolume();
    bool isMounted() const { return isMounted_; }

    // Of a file on the volume, and of the same file where it always answers.
    QString path(const QString& name) const { return folder_.filePath("mounted/" + name); }
    QString nearPath(const QString& name) const { return folder_.filePath("content/" + name); }

    // From now on whoever touches the volume is held up until it goes on.
    void stop() const;
    void goOn() const;
    // As when its server dies: whoever touches the volume hears at once that it is gone.
    void breakDown();
    // As when its cable is pulled out: whoever has a file open there has lost it, also when it is mounted again.
    void pullOut();
    void plugIn();

private:
    const QStringList options_;
    const QTemporaryDir folder_;
    QProcess server_;
    bool isMounted_ = false;
};

} // namespace vela::testing
