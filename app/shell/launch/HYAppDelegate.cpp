/*
 * Leads the application from launch to quit and passes files and addresses on to their openers.
 * The constructor runs the first two phases of launch steps, finishLaunching builds the menu and
 * runs the next two, and terminate runs the one before quitting. The last phase belongs to
 * takeDown, which comes when the event loop ends or, at the latest, with the destructor. The main
 * menu exists only after finishLaunching has begun, so mainMenu and makeMenuBar must not be called
 * earlier.
 */
#include "launch/HYAppDelegate.h"

#include "controls/menus/HYMenu.h"
#include "data/UserDefaults.h"
#include "launch/HYApplication.h"
#include "shell/LaunchSteps.h"
#include "shell/MenuEntries.h"
#include "shell/Openers.h"
#include "threads/Log.h"

#include <QFileInfo>
#include <QMenuBar>
#include <QUrl>

namespace vela {

namespace {

// Set for the lifetime of the one delegate; shared() returns null before and after.
HYAppDelegate* delegate = nullptr;

// The menus in their order; entries may bring further ones, which stand before "Window".
const QStringList menuTitles{"velaCast", "File",    "Edit",   "Show",  "Layers",
                             "Sources",  "Outputs", "Window", "Debug", "Help"};

const bool entries = [] {
    for (const MenuEntry& entry : std::initializer_list<MenuEntry>{
             {"velaCast", 900, "Quit velaCast", "terminate:", "Ctrl+Q"},
             {"File", 800, "Close Window", "performClose:", "Ctrl+W"},
         })
        addMenuEntry(entry);
    return true;
}();

// What a log line may say of an address: a query can hold passwords and codes.
QString harmless(const QUrl& url) {
    return url.toString(QUrl::RemoveQuery | QUrl::RemoveFragment | QUrl::RemoveUserInfo);
}

} // namespace

HYAppDelegate* HYAppDelegate::shared() {
    return delegate;
}

HYAppDelegate::HYAppDelegate(HYApplication& application) : application_(application) {
    delegate = this;
    Actions::addApplicationResponder(this);
    addAction("terminate:", [this](const ActionSender&) { terminate(); });
    addAction(
        "performClose:",
        [](const ActionSender&) {
            if (QWidget* window = QApplication::activeWindow()) window->close();
        },
        [](MenuItem&) { return QApplication::activeWindow() != nullptr; });
    QObject::connect(&application, &HYApplication::openRequested, &application, [this](const QString& wanted) {
        if (!open(wanted)) velaLog(LogGeneral, 1, QStringLiteral("Nothing opens %1").arg(harmless(QUrl(wanted))));
    });
    QObject::connect(&application, &QCoreApplication::aboutToQuit, &application, [this] { takeDown(); });
    application.setQuitOnLastWindowClosed(false);
    // Has to be provided before finishLaunching runs the phase with this step, since a step
    // without a function is passed over.
    LaunchSteps::provide("DeliverURLs", [this] { application_.resumeOpening(); });

    LaunchSteps::run(LaunchSteps::Initialize);
    LaunchSteps::run(LaunchSteps::Init);
}

HYAppDelegate::~HYAppDelegate() {
    takeDown();
    delegate = nullptr;
}

void HYAppDelegate::finishLaunching() {
    // Takes the entries that are registered by now; one that a later launch step adds doesn't get
    // into this menu. The key handler below dereferences mainMenu_, so this comes first.
    buildMainMenu();
    application_.setKeyHandler([this](const QKeyEvent& event) { return mainMenu_->performKeyEquivalent(event); });
    LaunchSteps::run(LaunchSteps::WillFinishLaunching);
    LaunchSteps::run(LaunchSteps::DidFinishLaunching);
    velaLog(LogGeneral, 1, QStringLiteral("velaCast is running"));
}

void HYAppDelegate::terminate() {
    for (QWidget* window : QApplication::topLevelWidgets())
        if (window->isVisible() && !window->close()) return; // somebody wants to stay
    LaunchSteps::run(LaunchSteps::ShouldTerminate);
    QCoreApplication::quit();
}

void HYAppDelegate::takeDown() {
    // Both aboutToQuit and the destructor lead here; the flag lets the steps run once.
    if (std::exchange(isDown_, true)) return;
    LaunchSteps::run(LaunchSteps::WillTerminate);
    // Comes after the steps, so that settings which they change are included.
    UserDefaults::standard().synchronize();
}

bool HYAppDelegate::open(const QString& fileOrUrl) {
    const QUrl url(fileOrUrl);
    if (url.isLocalFile()) return openWithOwner(url.toLocalFile());
    if (!url.scheme().isEmpty() && !QFileInfo::exists(fileOrUrl)) return handleURL(url);
    return openWithOwner(QFileInfo(fileOrUrl).absoluteFilePath());
}

bool HYAppDelegate::handleURL(const QUrl& url) {
    const bool handled = openWithOwner(url);
    if (UserDefaults::standard().boolValue("Debug"))
        logMessage(QStringLiteral("URL to process %1: %2").arg(handled ? "handled" : "NOT HANDLED", harmless(url)));
    return handled;
}

void HYAppDelegate::buildMainMenu() {
    mainMenu_ = std::make_unique<HYMenu>("Main");
    std::map<QString, Menu*> menus;
    std::map<QString, int> last;
    for (const QString& title : menuTitles) menus[title] = mainMenu_->addSubmenu(title);
    for (const MenuEntry& entry : menuEntries()) {
        QString path;
        Menu* menu = nullptr;
        for (const QString& title : entry.menu.split('/')) {
            path += '/' + title;
            // Top menus are found by their bare title, deeper ones by their path: "File/Import"
            // uses the keys "File" and "/File/Import", so submenus of the same title in different
            // menus stay apart.
            Menu*& there = menus[path.count('/') == 1 ? title : path];
            if (!there) there = (menu ? menu : mainMenu_.get())->addSubmenu(title);
            menu = there;
        }
        // The first entry of a menu is compared with itself and so gets no separator. After that,
        // 30 and 35 share the tens and stand together, while 40 after 35 gives 4 against 3 and a
        // separator.
        int& place = last.try_emplace(path, entry.place).first->second;
        if (entry.place / 10 != place / 10) menu->addSeparator();
        place = entry.place;
        menu->addItem(entry.title, entry.action, QKeySequence(entry.key))->tag = entry.tag;
    }
    // Menus to which nothing has come yet don't show.
    for (MenuItem* item : mainMenu_->items())
        if (item->submenu() && item->submenu()->isEmpty()) item->setHidden(true);
}

QMenuBar* HYAppDelegate::makeMenuBar(QWidget* window) {
    auto* bar = new QMenuBar(window);
    // Each bar shows the menu's own items, not copies, so a change to an item appears in all of
    // them.
    for (MenuItem* item : mainMenu_->items())
        if (!item->isHidden()) bar->addAction(item);
    return bar;
}

} // namespace vela
