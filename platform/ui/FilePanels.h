#pragma once

#include <QPointer>
#include <QStringList>
#include <QWidget>
#include <functional>
#include <optional>

namespace vela {

// Lets the user choose files or folders. Main thread; timers and main hops go on meanwhile.
class FilePanel {
public:
    QString title, message, prompt; // the prompt is the text of the default button
    QString folder;                 // where it begins; empty: where the user was last
    QStringList allowedTypes;       // type identifiers or extensions; empty: all
    // Shown below the files. The panel takes it over.
    QPointer<QWidget> accessoryView;
    // Hears the paths that are selected, whenever they change.
    std::function<void(const QStringList&)> selectionDidChange;

    // Answers panels in the user's place: the paths, none at all for a cancelled one, or no answer to show it. Answers
    // the one before. Without a display a panel counts as cancelled.
    using Answerer = std::function<std::optional<QStringList>(FilePanel&)>;
    static Answerer setAnswerer(Answerer answerer);

    virtual ~FilePanel() = default;

protected:
    struct Kind {
        bool saves = false, several = false, files = true, folders = false;
        QString name;
    };
    QStringList run(const Kind& kind, QWidget* parent);
};

class OpenPanel : public FilePanel {
public:
    bool allowsMultipleSelection = false;
    bool canChooseFiles = true, canChooseDirectories = false;

    // The chosen paths; none when cancelled.
    QStringList runModal(QWidget* parent = nullptr);
};

class SavePanel : public FilePanel {
public:
    QString nameFieldStringValue; // the name that is offered

    // Empty when cancelled. A name without one of the allowed extensions gets the first. The user has agreed to replace
    // what is there.
    QString runModal(QWidget* parent = nullptr);
};

} // namespace vela
