#include "app/base/shell/windows/HYLocaleMenuFactory.h"
#include "app/base/shell/windows/HYiOSSchemePresentationAnimator.h"
#include "app/base/shell/windows/SharedWindows.h"
#include "app/base/shell/windows/WindowControllerFactory.h"
#include "platform/testing/Testing.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Menu.h"

#include <QLocale>
#include <gtest/gtest.h>

namespace vela {
namespace {

TEST(HYLocaleMenuFactory, NamesEachLanguageOnceAndTheOwnFirst) {
    const QLocale before;
    QLocale::setDefault(QLocale(QLocale::German, QLocale::Austria));
    std::unique_ptr<Menu> menu(HYLocaleMenuFactory::createLocaleMenu());
    const auto items = menu->items();
    EXPECT_EQ(items[0]->title(), "Deutsch");
    EXPECT_EQ(items[0]->representedObject, QVariant("de"));
    EXPECT_TRUE(menu->actions()[1]->isSeparator());
    QStringList titles;
    for (qsizetype i = 1; i < items.size(); ++i) titles += items[i]->title();
    EXPECT_TRUE(std::is_sorted(titles.begin(), titles.end()));
    EXPECT_EQ(titles.removeDuplicates(), 0);
    for (const char* title :
         {"Deutsch", "English", "Español", "Français", "Nederlands", "Português", "Српски", "Srpski", "فارسی"})
        EXPECT_TRUE(titles.contains(title)) << title;
    QLocale::setDefault(before);
}

TEST(HYiOSSchemePresentationAnimator, SlidesInAndOutAgain) {
    struct {
        AnimationDirection direction;
        QPoint start;
    } cases[] = {
        {AnimationDirection::topDown, {20, -100}},
        {AnimationDirection::bottomUp, {20, 300}},
        {AnimationDirection::leftToRight, {-380, 200}},
        {AnimationDirection::rightToLeft, {420, 200}},
    };
    for (const auto& [direction, start] : cases) {
        auto from = make<ViewController>(), presented = make<ViewController>();
        from->view()->resize(400, 300);
        presented->view()->resize(50, 100);
        HYiOSSchemePresentationAnimator animator;
        animator.animationSettings = {0.05, 0.05, {20, 10}, direction, {}};
        animator.animatePresentation(*presented, *from);
        EXPECT_EQ(presented->view()->pos(), start) << int(direction);
        EXPECT_TRUE(testing::spinUntil([&] { return presented->view()->geometry() == QRect(20, 190, 360, 100); }));
        animator.animateDismissal(*presented, *from);
        EXPECT_TRUE(testing::spinUntil([&] { return !presented->view()->parentWidget(); }));
    }
}

TEST(WindowControllerFactory, MakesWindowsByName) {
    ClassRegistry<WindowController>::shared().add<WindowController>("Call/Host");
    EXPECT_FALSE(WindowControllerFactory::create({"Call", "Guest"}));
    const auto controller =
        WindowControllerFactory::create({"Call", "Host", false, WindowControllerConfiguration::Titled});
    ASSERT_TRUE(controller);
    EXPECT_TRUE(controller->window()->windowFlags() & Qt::WindowTitleHint);
    EXPECT_FALSE(controller->window()->windowFlags() & Qt::WindowCloseButtonHint);
}

TEST(SharedWindows, ToggleAndKeepOutOfTheWayOfOutputs) {
    setHasDisplay(true);
    QList<QWidget*> moved;
    addWindowMover([&](QWidget* window) { moved += window; });
    auto controller = make<WindowController>();
    toggleWindowOf(*controller);
    EXPECT_TRUE(controller->isVisible());
    EXPECT_EQ(moved, QList<QWidget*>({controller->window()}));
    controller->window()->showMinimized();
    toggleWindowOf(*controller);
    EXPECT_TRUE(isInSight(*controller));
    toggleWindowOf(*controller);
    EXPECT_FALSE(controller->isVisible());
    setHasDisplay(false);
}

} // namespace
} // namespace vela
