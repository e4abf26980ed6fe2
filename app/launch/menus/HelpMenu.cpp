#include "app/base/shell/LaunchSteps.h"
#include "app/base/shell/MenuEntries.h"
#include "app/base/shell/help/HYHelpManager.h"
#include "app/base/uikit/controls/menus/HYMenu.h"
#include "app/launch/HYAppDelegate.h"
#include "libs/foundation/BundleInformation.h"
#include "libs/networking/NMOnlineDefaults.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Images.h"

#include <algorithm>

// The menu "Help": pages of the online help and of the maker's web site.

namespace vela {

namespace {

QUrl mainPage() {
    return NMOnlineDefaults::sharedOnlineDefaults().URLForKey(NMHelpPageURLKey);
}

// An entry without a page is hidden.
bool offer(MenuItem& item, bool hasPage) {
    item.setHidden(!hasPage);
    return hasPage;
}

const bool pages = [] {
    struct Page {
        const char* menu;
        int place;
        const char *title, *action, *topic;
    };
    static constexpr char connect[] = "Help/Nemba Connect";
    for (const auto& [menu, place, title, action, topic] : std::initializer_list<Page>{
             {"Help", 10, "velaCast Help", "openOnlineHelp:", "HYHTDocumentationRoot"},
             {"Help", 11, "Getting Started", "showGettingStartedHelpLink:", "HYHTGettingStarted"},
             {"Help", 12, "Setting Up the Virtual Camera",
              "showInstallVirtualCameraPluginHelpLink:", "HYHTVirtualCameraSettings"},
             {"Help", 13, "Creating Your Own Layers", "showLayerProtocolHelpFile:", "HYHTCreatingCustomLayers"},
             {"Layers", 900, "Get a Custom Layer…", "getCustomLayer:", "HYHTCreatingCustomLayers"},
             {connect, 41, "Frequently Asked Questions", "showNembaConnectFAQs:", "HYHTConnectFAQ"},
             {connect, 42, "Forum", "showNembaConnectForum:", "HYHTConnectForum"},
             {connect, 43, "Version History", "showNembaConnectVersionHistory:", "HYHTConnectHistory"},
             {connect, 50, "Phone Support", "showNembaConnectPhoneSupport:", "HYHTConnectPhoneSupport"},
             {connect, 51, "Technical Support", "showNembaConnectTechSupport:", "HYHTConnectTechSupport"},
             {connect, 60, "Newsletter", "showNembaConnectNewsletter:", "HYHTConnectNewsletter"},
         })
        addMenuEntry(
            {menu, place, title, action},
            [topic](const ActionSender&) { HYHelpManager::sharedManager().openOnlineHelpForTopic(topic); },
            [topic](MenuItem& item) { return offer(item, HYHelpManager::sharedManager().hasHelpForTopic(topic)); });
    addMenuEntry(
        {connect, 40, "Nemba Connect", "showNembaConnectMain:"},
        [](const ActionSender&) { HYHelpManager::openPage(mainPage()); },
        [](MenuItem& item) { return offer(item, !mainPage().isEmpty()); });
    addMenuEntry({"velaCast", 10, "About velaCast", "orderFrontStandardAboutPanel:"}, [](const ActionSender&) {
        Alert about(fullProductName(), versionString());
        about.icon = imageNamed("velaCast");
        about.show();
    });
    return true;
}();

// An offer of the maker, while the online defaults have one.
void modifyHelpMenu() {
    MenuItem* help = HYAppDelegate::shared()->mainMenu().itemWithTitle("Help");
    if (!help) return;
    // A submenu without pages is hidden, too.
    help->submenu()->setNeedsUpdate([](Menu& menu) {
        MenuItem* connect = menu.itemWithTitle("Nemba Connect");
        if (!connect) return;
        connect->submenu()->update();
        connect->setHidden(std::ranges::all_of(connect->submenu()->items(), &MenuItem::isHidden));
    });
    QAction* offer =
        NMOnlineDefaults::sharedOnlineDefaults().menuItemForURLKey(NMUpsale1to1RemoteCoaching, help->submenu());
    if (!offer) return;
    help->submenu()->addSeparator();
    help->submenu()->addAction(offer);
}

const bool provided = LaunchSteps::provide("HelpMenu", modifyHelpMenu);

} // namespace

} // namespace vela
