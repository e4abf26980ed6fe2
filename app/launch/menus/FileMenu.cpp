#include "app/base/shell/MenuEntries.h"
#include "app/base/shell/Openers.h"
#include "platform/data/FileTypes.h"
#include "platform/ui/FilePanels.h"
#include "platform/ui/Menu.h"
#include "platform/ui/windows/OperatorsWindow.h"

#include <QApplication>

namespace vela {

namespace {

const bool entries = [] {
    addMenuEntry(
        {"File", 800, "Close Window", "performClose:", "Ctrl+W"},
        [](const ActionSender&) {
            if (QWidget* window = QApplication::activeWindow()) window->close();
        },
        [](MenuItem&) { return QApplication::activeWindow() != nullptr; });
    addApplicationAction("closeDocumentWindow:", [](const ActionSender&) { Actions::send("performClose:"); });

    // Templates go to whoever opens files of that extension.
    struct Import {
        int place;
        const char *title, *action, *type, *extension;
    };
    static constexpr char composition[] = "com.apple.quartz-composer-composition";
    for (const auto& [place, title, action, type, extension] : std::initializer_list<Import>{
             {10, "Layer Templates…", "importLayerTemplates:", composition, "hylayer"},
             {11, "Animation Templates…", "importSourceTemplates:", composition, "hysource"},
             {12, "Filter Templates…", "importFilterTemplates:", composition, "hyfilter"},
             {13, "Document Templates…", "importTemplates:", "hytemplate", "hytemplate"},
         }) {
        addMenuEntry(
            {"File/Import", place, title, action},
            [title, type, extension](const ActionSender&) {
                OpenPanel panel;
                panel.title = "Import " + QString(title).chopped(1);
                panel.allowedTypes = {type};
                panel.allowsMultipleSelection = true;
                panel.begin(windowInUse(), [extension](const QStringList& paths) {
                    for (const QString& path : paths) openAs(extension, path);
                });
            },
            [extension](MenuItem&) { return hasFileOpener(extension); });
    }
    return true;
}();

} // namespace

} // namespace vela
