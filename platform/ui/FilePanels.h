#pragma once

#include <QPointer>
#include <QStringList>
#include <QWidget>
#include <functional>
#include <optional>

namespace vela {

// Lets the user choose files or folders. Main thread. It holds up only the window that it belongs to.
class FilePanel {
public:
    QString title, message, prompt; // the prompt is the text of the default button
    QString folder;                 // where it begins; empty: where the user was last among files of these types
    QStringList allowedTypes;       // type identifiers or extensions; empty: all
    QString mainType;               // of the allowed ones, which is looked for first; decides where it begins
    // Shown below the files. The panel takes it over.
    QPointer<QWidget> accessoryView;
    // Hears the paths that are selected, whenever they change.
    std::function<void(const QStringList&)> selectionDidChange;

    // Answers panels in the user's place: the paths, none at all for a cancelled one, or no answer to show it. Answers
    // the one before. Without a display a panel counts as cancelled. The handler hears it on a later turn.
    using Answerer = std::function<std::optional<QStringList>(FilePanel&)>;
    static Answerer setAnswerer(Answerer answerer);

    virtual ~FilePanel() = default;

protected:
    struct Kind {
        bool saves = false, several = false, files = true, folders = false;
        QString name;
    };
    // The handler is called once.
    void show(const Kind& kind, QWidget* window, std::function<void(const QStringList& paths)> chosen);
};

class OpenPanel : public FilePanel {
public:
    bool allowsMultipleSelection = false;
    bool canChooseFiles = true, canChooseDirectories = false;

    // Returns at once; the handler gets the chosen paths, none when cancelled. Without a window it holds up none.
    void begin(QWidget* window, std::function<void(const QStringList& paths)> chosen);
};

class SavePanel : public FilePanel {
public:
    QString nameFieldStringValue; // the name that is offered

    // Returns at once; the handler gets the path, an empty one when cancelled. Without a window it holds up none. A
    // name without one of the allowed extensions gets the first. The user has agreed to replace what is there.
    void begin(QWidget* window, std::function<void(const QString& path)> chosen);
};

} // namespace vela
