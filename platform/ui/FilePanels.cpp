#include "platform/ui/FilePanels.h"

#include "platform/data/FileLooks.h"
#include "platform/data/FileTypes.h"
#include "platform/data/RemovableVolumes.h"
#include "platform/data/UserDefaults.h"
#include "platform/threads/Queue.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FileIcons.h"
#include "platform/ui/LaterAnswers.h"
#include "platform/ui/WindowController.h"
#include "platform/ui/windows/Stacking.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QCompleter>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QFileInfo>
#include <QFileSystemWatcher>
#include <QGridLayout>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QListView>
#include <QPointer>
#include <QPushButton>
#include <QRegularExpression>
#include <QSet>
#include <QStandardPaths>
#include <QTimer>
#include <QTreeView>
#include <QWindow>
#include <algorithm>
#include <climits>
#include <private/qfilesystemmodel_p.h>

namespace vela {

namespace {

// Films and music lie in one place, pictures in another, and all else among the documents. For each of them the panel
// remembers where the user was last.
struct Place {
    const char* key;
    QStandardPaths::StandardLocation location;

    static Place forTypes(const QStringList& types) {
        const auto includes = [&](const char* ancestor) {
            return std::ranges::any_of(types, [ancestor](const QString& type) {
                return typeConformsTo(type.contains('.') ? type : typeIdentifierForExtension(type), ancestor);
            });
        };
        if (includes("public.audiovisual-content")) return {"Movies", QStandardPaths::MoviesLocation};
        if (includes("public.image")) return {"Pictures", QStandardPaths::PicturesLocation};
        return {"Documents", QStandardPaths::DocumentsLocation};
    }
    QString setting() const { return QStringLiteral("NSNavLastRootDirectory ") + key; }
    // The one that is wanted, or else where the user was last. A disk that has to wake up holds up all windows, so the
    // panel begins elsewhere then.
    QString folder(const QString& wanted) const {
        const auto late = [](FilePresence) {};
        for (const QString& each :
             {wanted, UserDefaults::standard().stringValue(setting()), QStandardPaths::writableLocation(location)})
            if (!each.isEmpty() && presenceOfFile(each, briefPatience, late) == FilePresence::There &&
                QFileInfo(each).isDir())
                return each;
        return QDir::homePath();
    }
};

QList<QUrl> sideBarPlaces() {
    QStringList folders{QDir::homePath()};
    for (const auto location :
         {QStandardPaths::DesktopLocation, QStandardPaths::DocumentsLocation, QStandardPaths::DownloadLocation,
          QStandardPaths::MoviesLocation, QStandardPaths::MusicLocation, QStandardPaths::PicturesLocation})
        if (const QString folder = QStandardPaths::writableLocation(location); QFileInfo(folder).isDir())
            folders += folder;
    folders += removableVolumes();
    folders.removeDuplicates();
    QList<QUrl> places{QUrl("file:")}; // the computer
    for (const QString& folder : std::as_const(folders)) places += QUrl::fromLocalFile(folder);
    return places;
}

FilePanel::Answerer& answerer() {
    static FilePanel::Answerer answerer;
    return answerer;
}

QStringList extensionsOf(const QStringList& types) {
    QStringList extensions;
    for (const QString& type : types) {
        if (type.contains('.'))
            extensions += extensionsOfType(type);
        else
            extensions += type;
    }
    extensions.removeDuplicates();
    return extensions;
}

// "Film, Image" or ".hyshow".
QString nameOf(const QStringList& types) {
    if (types.size() > 3) return QStringLiteral("All suitable files");
    QStringList names;
    for (const QString& type : types) names += type.contains('.') ? typeDescription(type) : u'.' + type;
    return names.join(QStringLiteral(", "));
}

// Completed unless it ends in one of them already: "Episode 3.1" does not.
QString withExtension(const QString& path, const QStringList& extensions) {
    const bool fits =
        path.isEmpty() || extensions.isEmpty() || extensions.contains(QFileInfo(path).suffix(), Qt::CaseInsensitive);
    return fits ? path : path + u'.' + extensions.first();
}

enum class Item { Nothing, File, Folder, Package };

Item itemAt(const QString& path, const QStringList& packageExtensions) {
    const QFileInfo item(path);
    if (!item.isDir()) return item.exists() ? Item::File : Item::Nothing;
    return packageExtensions.contains(item.suffix(), Qt::CaseInsensitive) ? Item::Package : Item::Folder;
}

// Takes folders with one of the extensions for documents: they are chosen, not entered. It asks the user on itself, as
// the toolkit's own questions hold up all windows.
class PackageDialog : public QFileDialog {
public:
    PackageDialog(QWidget* parent, const QString& title, const QStringList& extensions)
        : QFileDialog(parent, title), extensions_(extensions) {
        connect(this, &QFileDialog::directoryEntered, this, [this](const QString& path) {
            if (!isPackage(path)) return;
            setDirectory(QFileInfo(path).path());
            acceptMode() == AcceptSave ? replace(path) : choose({path});
        });
    }
    const QStringList& chosen() const { return chosen_; }
    // The toolkit offers to open a package that is to be replaced, and takes the button away from a long name.
    void keepSaveButton(const QString& title) {
        auto* buttons = findChild<QDialogButtonBox*>();
        QPushButton* save = buttons ? buttons->button(QDialogButtonBox::Save) : nullptr;
        if (!name() || !save) return;
        const auto restore = [=, this] {
            if (const QString path = typedPath(); !QFileInfo(path).isDir() || isPackage(path)) save->setText(title);
            save->setEnabled(!name()->text().isEmpty());
        };
        connect(name(), &QLineEdit::textChanged, this, restore, Qt::QueuedConnection);
        restore();
    }
    // The toolkit's field keeps function keys to itself, which are for the layers of all shows.
    bool eventFilter(QObject* object, QEvent* event) override {
        const auto* key = event->type() == QEvent::KeyPress ? static_cast<const QKeyEvent*>(event) : nullptr;
        if (object != name() || !key || key->key() < Qt::Key_F1 || key->key() > Qt::Key_F35)
            return QFileDialog::eventFilter(object, event);
        event->ignore();
        return true;
    }
    QLineEdit* name() const { return findChild<QLineEdit*>(QStringLiteral("fileNameEdit")); }
    // Call it when all else is set. The toolkit goes through all files of a folder on the main thread, again at each
    // change. With thousands of them where programs keep temporary files, that would hold up all windows.
    void goEasyOnLargeFolders() {
        auto* model = findChild<QFileSystemModel*>();
        if (!model || !name()) return;
        auto& files = *static_cast<QFileSystemModelPrivate*>(QObjectPrivate::get(model));
        if (!extensions_.isEmpty()) { // one pattern, as each file is compared with all of them
            QStringList endings;
            for (const QString& extension : extensions_) endings += QRegularExpression::escape(extension);
            files.nameFiltersRegexps = {
                QRegularExpression("\\.(?:" + endings.join(u'|') + ")\\z", QRegularExpression::CaseInsensitiveOption)};
        }
        // What could be typed on goes by names, and is looked up anew when files come or go.
        disconnect(model, &QFileSystemModel::dataChanged, name()->completer()->completionModel(), nullptr);
        readChangesSeldom(readerOf(files.fileInfoGatherer));
    }
    // While a path is typed the toolkit selects whatever has its name on the way, and would open that, too.
    void selectOnlyByHand() {
        auto* files = findChild<QListView*>(QStringLiteral("listView"));
        if (!name() || !files) return;
        connect(name(), &QLineEdit::textChanged, files, [=, this] {
            if (name()->isModified()) files->clearSelection();
        });
    }

protected:
    void accept() override {
        if (acceptMode() == AcceptSave) return save();
        const QStringList paths = selectedFiles();
        whenKnown(paths, [this, paths](const QList<Item>& items) {
            QStringList suitable;
            for (qsizetype i = 0; i < paths.size(); ++i) {
                if (items[i] == Item::Nothing)
                    return tell(QStringLiteral("\"%1\" was not found.").arg(QFileInfo(paths[i]).fileName()),
                                "Check its name, or choose it in the list.");
                if (items[i] != Item::Folder || fileMode() == Directory) suitable += paths[i];
            }
            suitable.isEmpty() ? enter(paths.first()) : choose(suitable);
        });
    }

private:
    // How the model holds it is up to the toolkit's version.
    template <typename Held> static QFileInfoGatherer& readerOf(Held& held) {
        if constexpr (std::is_same_v<Held, QFileInfoGatherer>)
            return held;
        else
            return *held;
    }
    // The first change at once, as a hand has often made it here, and those after it when the folder has had a rest.
    static void readChangesSeldom(QFileInfoGatherer& reader) {
        auto* watcher = reader.findChild<QFileSystemWatcher*>();
        if (!watcher) return;
        disconnect(watcher, &QFileSystemWatcher::directoryChanged, &reader, nullptr);
        auto* rest = new QTimer(watcher);
        rest->setSingleShot(true);
        const auto changed = std::make_shared<QSet<QString>>();
        const auto read = [&reader, rest, changed] {
            if (changed->isEmpty()) return;
            for (const QString& folder : std::exchange(*changed, {})) reader.list(folder);
            rest->start(std::chrono::seconds(2));
        };
        connect(watcher, &QFileSystemWatcher::directoryChanged, rest, [rest, changed, read](const QString& folder) {
            changed->insert(folder);
            if (!rest->isActive()) read();
        });
        connect(rest, &QTimer::timeout, rest, read);
    }
    // What is written in the field, to the letter. The toolkit takes quotes for a list of names.
    QString typedPath() const {
        QString text = name() ? name()->text() : QString();
        if (text == "~" || text.startsWith("~/")) text.replace(0, 1, QDir::homePath());
        return text.isEmpty() ? text : QDir::cleanPath(directory().absoluteFilePath(text));
    }
    void enter(const QString& folder) {
        setDirectory(folder);
        name()->clear();
        // The list of what could be typed on would take the next click.
        QMetaObject::invokeMethod(name()->completer()->popup(), &QWidget::hide, Qt::QueuedConnection);
    }
    // Asks the disk what lies at the paths. While it is silent that is unknown, and neither missing nor free: its late
    // answer counts for as long as the user waits for it.
    void whenKnown(const QStringList& paths, const std::function<void(const QList<Item>&)>& then) {
        if (paths.isEmpty()) return;
        const auto look = [paths, packages = extensions_] {
            QList<Item> items;
            for (const QString& path : paths) items += itemAt(path, packages);
            return items;
        };
        const auto endsWait = [panel = QPointer(this), question = ++question_, typed = typedPath()] {
            return panel && panel->isVisible() && panel->typedPath() == typed && panel->question_ == question &&
                   ++panel->question_;
        };
        const auto late = [endsWait, then](const QList<Item>& items) {
            if (endsWait()) then(items);
        };
        const auto far = std::ranges::find_if(paths, isFarFile);
        const QString& slowest = far == paths.end() ? paths.first() : *far;
        if (const auto items = lookAtFile(slowest, briefPatience, look, late)) return then(*items);
        Queue::main().after(playingPatience, [this, endsWait, name = slowest.section(u'/', -1)] {
            if (endsWait())
                tell(QStringLiteral("The disk of \"%1\" doesn't answer.").arg(name),
                     "Try again when it does, or choose another place.");
        });
    }
    void save() {
        const QString typed = typedPath(), path = withExtension(typed, extensions_);
        if (typed.isEmpty()) return;
        const QString folder = path.section(u'/', 0, -2), name = path.section(u'/', -1);
        whenKnown({path, typed, folder + u'/'}, [=, this](const QList<Item>& items) {
            if (items[1] == Item::Folder) return enter(typed);
            if (items[2] != Item::Folder)
                return tell(QStringLiteral("There is no folder \"%1\".").arg(folder.section(u'/', -1)),
                            "A name can't contain \"/\", which stands between a folder and what lies in it.");
            if (QFile::encodeName(name).size() > NAME_MAX)
                return tell("This name is too long.", "Shorten it, and save again.");
            items[0] == Item::Nothing ? choose({path}) : replace(path);
        });
    }
    void replace(const QString& path) {
        Alert(QStringLiteral("\"%1\" already exists. Do you want to replace it?").arg(QFileInfo(path).fileName()),
              "Replacing it will overwrite its current contents.", {"Cancel", "Replace"})
            .beginSheet(this, [panel = QPointer(this), path](int answer, bool) {
                if (panel && answer == Alert::SecondButton) panel->chooseWithKeyboard(path);
            });
    }
    // When a question and its panel close at once, window managers give the keyboard to another show. So it comes back
    // here first. It never does where nobody manages windows, or when the user has gone on to another one.
    void chooseWithKeyboard(const QString& path) {
        const auto finish = [panel = QPointer(this), path] {
            if (panel && panel->isVisible()) panel->choose({path});
        };
        if (qApp->focusWindow() == windowHandle()) return finish();
        connect(qApp, &QGuiApplication::focusWindowChanged, this, [=, this](const QWindow* focused) {
            if (focused && focused == windowHandle()) finish();
        });
        Queue::main().after(Seconds(1), finish);
    }
    void tell(const QString& message, const QString& advice) {
        Alert(message, advice).beginSheet(this, [](int, bool) {});
    }
    bool isPackage(const QString& path) const { return itemAt(path, extensions_) == Item::Package; }
    void choose(const QStringList& paths) {
        chosen_ = paths;
        QDialog::accept();
    }

    const QStringList extensions_;
    QStringList chosen_;
    int question_ = 0; // the last that a disk was asked
};

// Dates and sizes are shown whole, names have the rest. Some kinds have long descriptions.
void fitColumns(QFileDialog& dialog) {
    const int letter = dialog.fontMetrics().averageCharWidth();
    dialog.resize(std::max(dialog.width(), 110 * letter), dialog.height());
    auto* files = dialog.findChild<QTreeView*>(QStringLiteral("treeView"));
    if (!files) return;
    files->header()->setStretchLastSection(false);
    files->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
    files->header()->setResizeContentsPrecision(100); // rows, which are measured at each change
    files->header()->setSectionResizeMode(0, QHeaderView::Stretch);
    files->header()->setSectionResizeMode(2, QHeaderView::Interactive);
    files->header()->resizeSection(2, 14 * letter);
}

// The toolkit gives the places less room than their names need.
void fitSideBar(QFileDialog& dialog) {
    auto* places = dialog.findChild<QListView*>(QStringLiteral("sidebar"));
    if (places) places->setMinimumWidth(places->sizeHintForColumn(0) + 2 * places->frameWidth() + 8);
}

void addRow(QFileDialog& dialog, QWidget* view, bool atTop) {
    auto* grid = qobject_cast<QGridLayout*>(dialog.layout());
    if (!grid || !view) return;
    if (!atTop) {
        grid->addWidget(view, grid->rowCount(), 0, 1, grid->columnCount());
        return;
    }
    struct Cell {
        QLayoutItem* item;
        int row, column, rows, columns;
    };
    QList<Cell> cells;
    while (grid->count()) {
        Cell cell{};
        grid->getItemPosition(0, &cell.row, &cell.column, &cell.rows, &cell.columns);
        cell.item = grid->takeAt(0);
        cells.append(cell);
    }
    const int columns = grid->columnCount();
    for (const Cell& cell : cells) grid->addItem(cell.item, cell.row + 1, cell.column, cell.rows, cell.columns);
    grid->addWidget(view, 0, 0, 1, columns);
}

} // namespace

FilePanel::Answerer FilePanel::setAnswerer(Answerer newAnswerer) {
    return std::exchange(answerer(), std::move(newAnswerer));
}

void FilePanel::show(const Kind& kind, QWidget* window, std::function<void(const QStringList&)> chosen) {
    std::optional<QStringList> answer = answerer() ? answerer()(*this) : std::nullopt;
    if (!answer && !hasDisplay()) answer.emplace();
    if (answer) {
        auto* unseen = new QDialog(window ? window->window() : nullptr);
        unseen->setAttribute(Qt::WA_DeleteOnClose);
        if (accessoryView) accessoryView->setParent(unseen);
        whenOver(unseen, [answer, chosen = std::move(chosen)](bool isFinished) {
            chosen(isFinished ? *answer : QStringList());
        });
        return answerLater(unseen, [unseen] { unseen->accept(); });
    }

    // The desktop's own panel could show neither message nor accessory.
    const QStringList extensions = extensionsOf(allowedTypes);
    auto* shown = new PackageDialog(window ? window->window() : nullptr, title, extensions);
    QFileDialog& dialog = *shown;
    dialog.setAttribute(Qt::WA_DeleteOnClose);
    dialog.setOption(QFileDialog::DontUseNativeDialog);
    dialog.setIconProvider(&iconsByName());
    dialog.setAcceptMode(kind.saves ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
    const bool onlyFolders = kind.folders && !kind.files;
    dialog.setFileMode(kind.saves     ? QFileDialog::AnyFile
                       : onlyFolders  ? QFileDialog::Directory
                       : kind.several ? QFileDialog::ExistingFiles
                                      : QFileDialog::ExistingFile);
    dialog.setOption(QFileDialog::ShowDirsOnly, onlyFolders);
    if (!extensions.isEmpty()) dialog.setNameFilter(nameOf(allowedTypes) + " (*." + extensions.join(" *.") + ')');
    dialog.setOption(QFileDialog::HideNameFilterDetails); // some kinds have forty extensions
    if (kind.saves && !extensions.isEmpty()) dialog.setDefaultSuffix(extensions.first());
    dialog.setSidebarUrls(sideBarPlaces());
    const Place place = Place::forTypes(mainType.isEmpty() ? allowedTypes : QStringList(mainType));
    dialog.setDirectory(place.folder(folder));
    if (!kind.name.isEmpty()) dialog.selectFile(kind.name);
    if (!prompt.isEmpty()) dialog.setLabelText(QFileDialog::Accept, prompt);
    if (kind.saves) shown->keepSaveButton(prompt.isEmpty() ? QObject::tr("&Save") : prompt);
    shown->selectOnlyByHand();
    shown->goEasyOnLargeFolders();
    fitColumns(dialog);
    fitSideBar(dialog);
    if (shown->name()) shown->name()->installEventFilter(shown);
    if (accessoryView) addRow(dialog, accessoryView, false);
    if (shown->name() && selectionDidChange)
        QObject::connect(shown->name(), &QLineEdit::textChanged, &dialog,
                         [&dialog, changed = selectionDidChange] { changed(dialog.selectedFiles()); });
    if (!message.isEmpty()) addRow(dialog, new QLabel(message), true);

    whenOver(shown, [shown, place, onlyFolders, chosen = std::move(chosen)](bool isFinished) {
        if (!isFinished || shown->result() != QDialog::Accepted) return chosen({});
        if (!onlyFolders) UserDefaults::standard().setValue(place.setting(), shown->directory().absolutePath());
        chosen(shown->chosen());
    });
    if (window) {
        openSheet(shown);
    } else {
        placeNewWindow(shown);
        keepInFront(shown, false);
        shown->show();
    }
}

void OpenPanel::begin(QWidget* window, std::function<void(const QStringList&)> chosen) {
    show({false, allowsMultipleSelection, canChooseFiles, canChooseDirectories, {}}, window, std::move(chosen));
}

void SavePanel::begin(QWidget* window, std::function<void(const QString&)> chosen) {
    show({true, false, true, false, nameFieldStringValue}, window,
         [chosen = std::move(chosen), extensions = extensionsOf(allowedTypes)](const QStringList& paths) {
             chosen(withExtension(paths.value(0), extensions));
         });
}

} // namespace vela
