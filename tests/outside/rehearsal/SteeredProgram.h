#pragma once

#include <QMap>
#include <QProcess>
#include <QVariant>

namespace vela::testing {

// The first visible window whose title matches the pattern; waits for one.
QString windowNamed(const QString& pattern);

// A show that is open in the program, steered by remote control and keys.
class SteeredShow {
public:
    // `name` is how the title of its window begins.
    SteeredShow(QString path, QString name) : path_(std::move(path)), name_(std::move(name)) {}

    struct Answer {
        int status = 0; // 0: none came
        QVariant data;
    };
    // Below the show, such as "/layers", or anywhere with a path that begins with "/api".
    Answer ask(const QString& path, const QByteArray& method = "GET", const QVariantMap& body = {});
    // The members of a collection: the path of each by its id.
    QMap<QString, QString> pathsIn(const QString& collection);
    QVariant attribute(const QString& path, const char* name);

    // With the show's window in front.
    void press(const QString& keys);

protected:
    QString path_;

private:
    const QString name_;
};

// The program as its user has it, with a window on this machine's display, and its first show.
class SteeredProgram : public SteeredShow {
public:
    // Opens the show. `home` becomes the user's home folder and gets the log; `settings` are the user's.
    SteeredProgram(const QString& home, const QString& show, QVariantMap settings);
    ~SteeredProgram();

    // Another show beside the first, as a double click on it does.
    SteeredShow open(const QString& show);

    // What the process holds.
    struct Holdings {
        double megabytes = 0;
        int threads = 0, descriptors = 0;
    };
    Holdings holdings() const;
    qint64 processId() const { return process_.processId(); }
    bool isRunning() const { return process_.state() != QProcess::NotRunning; }

    // As when the session ends. What went wrong, or nothing.
    QString quit();
    QStringList logLines() const;

private:
    const QString home_;
    QProcess process_;
};

} // namespace vela::testing
