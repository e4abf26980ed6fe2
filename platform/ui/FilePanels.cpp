#include "platform/ui/FilePanels.h"

#include "platform/data/FileTypes.h"
#include "platform/data/UserDefaults.h"
#include "platform/ui/Alert.h"

#include <QApplication>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QFileInfo>
#include <QGridLayout>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <QPushButton>
#include <QScopeGuard>
#include <QTreeView>
#include <algorithm>

namespace vela {

namespace {

const QString lastFolderKey = QStringLiteral("NSNavLastRootDirectory");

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

// Takes folders with one of the extensions for documents: they are chosen, not entered.
class PackageDialog : public QFileDialog {
public:
    PackageDialog(QWidget* parent, const QString& title, const QStringList& extensions)
        : QFileDialog(parent, title), extensions_(extensions) {
        connect(this, &QFileDialog::directoryEntered, this, [this](const QString& path) {
            if (!isPackage(path)) return;
            setDirectory(QFileInfo(path).path());
            choose({path});
        });
    }
    QStringList chosen() const { return chosen_.isEmpty() ? selectedFiles() : chosen_; }
    // The toolkit offers to open a package that is to be replaced.
    void keepSaveButton(const QString& title) {
        auto* name = findChild<QLineEdit*>(QStringLiteral("fileNameEdit"));
        auto* buttons = findChild<QDialogButtonBox*>();
        QPushButton* save = buttons ? buttons->button(QDialogButtonBox::Save) : nullptr;
        if (!name || !save) return;
        const auto retitle = [=, this] {
            if (isPackage(selectedFiles().value(0))) save->setText(title);
        };
        connect(name, &QLineEdit::textChanged, this, retitle, Qt::QueuedConnection);
        retitle();
    }

protected:
    void accept() override {
        if (acceptMode() == AcceptSave) completeName(); // so that the question is about what will be written
        QStringList paths = selectedFiles();
        if (std::ranges::none_of(paths, [this](const QString& path) { return isPackage(path); }))
            return QFileDialog::accept();
        paths.removeIf([this](const QString& path) { return QFileInfo(path).isDir() && !isPackage(path); });
        choose(paths);
    }

private:
    void completeName() {
        auto* name = findChild<QLineEdit*>(QStringLiteral("fileNameEdit"));
        const QString path = selectedFiles().value(0), whole = withExtension(path, extensions_);
        if (name && whole != path && !QFileInfo(path).isDir()) name->setText(name->text() + whole.mid(path.size()));
    }
    bool isPackage(const QString& path) const {
        const QFileInfo item(path);
        return item.isDir() && extensions_.contains(item.suffix(), Qt::CaseInsensitive);
    }
    void choose(const QStringList& paths) {
        const QString name = QFileInfo(paths.first()).fileName();
        Alert replace(QStringLiteral("\"%1\" already exists. Do you want to replace it?").arg(name),
                      "Replacing it will overwrite its current contents.", {"Cancel", "Replace"});
        if (acceptMode() == AcceptSave && replace.runModal() != Alert::SecondButton) return;
        chosen_ = paths;
        QDialog::accept();
    }

    const QStringList extensions_;
    QStringList chosen_; // when packages are among them
};

// Dates and sizes are shown whole, names have the rest. Some kinds have long descriptions.
void fitColumns(QFileDialog& dialog) {
    const int letter = dialog.fontMetrics().averageCharWidth();
    dialog.resize(std::max(dialog.width(), 110 * letter), dialog.height());
    auto* files = dialog.findChild<QTreeView*>(QStringLiteral("treeView"));
    if (!files) return;
    files->header()->setStretchLastSection(false);
    files->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
    files->header()->setSectionResizeMode(0, QHeaderView::Stretch);
    files->header()->setSectionResizeMode(2, QHeaderView::Interactive);
    files->header()->resizeSection(2, 14 * letter);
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

QStringList FilePanel::run(const Kind& kind, QWidget* parent) {
    if (answerer())
        if (auto answer = answerer()(*this)) return *answer;
    if (!hasDisplay()) return {};

    // The desktop's own panel could show neither message nor accessory.
    const QStringList extensions = extensionsOf(allowedTypes);
    const QPointer<PackageDialog> shown =
        new PackageDialog(parent ? parent->window() : QApplication::activeWindow(), title, extensions);
    const auto end = qScopeGuard([&] { delete shown; });
    QFileDialog& dialog = *shown;
    dialog.setOption(QFileDialog::DontUseNativeDialog);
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
    const QString start = folder.isEmpty() ? UserDefaults::standard().stringValue(lastFolderKey) : folder;
    if (QFileInfo(start).isDir()) dialog.setDirectory(start);
    if (!kind.name.isEmpty()) dialog.selectFile(kind.name);
    if (!prompt.isEmpty()) dialog.setLabelText(QFileDialog::Accept, prompt);
    if (kind.saves) shown->keepSaveButton(prompt.isEmpty() ? QObject::tr("&Save") : prompt);
    fitColumns(dialog);
    if (accessoryView) addRow(dialog, accessoryView, false);
    if (auto* name = dialog.findChild<QLineEdit*>(QStringLiteral("fileNameEdit")); name && selectionDidChange)
        QObject::connect(name, &QLineEdit::textChanged, &dialog, [&] { selectionDidChange(dialog.selectedFiles()); });
    if (!message.isEmpty()) addRow(dialog, new QLabel(message), true);
    if (dialog.exec() != QDialog::Accepted || !shown) return {}; // its window may have taken it along
    UserDefaults::standard().setValue(lastFolderKey, dialog.directory().absolutePath());
    return shown->chosen();
}

QStringList OpenPanel::runModal(QWidget* parent) {
    return run({false, allowsMultipleSelection, canChooseFiles, canChooseDirectories, {}}, parent);
}

QString SavePanel::runModal(QWidget* parent) {
    return withExtension(run({true, false, true, false, nameFieldStringValue}, parent).value(0),
                         extensionsOf(allowedTypes));
}

} // namespace vela
