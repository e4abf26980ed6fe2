// Selecting a source and adding one in a panel of 200, against a panel of 20. Both are painted.
#include "../app/core/document/tests/Shows.h"
#include "Ratios.h"
#include "app/window/sourcelist/HYSourceRepositoryViewController.h"
#include "app/window/sourcelist/panel/HYSourceRepositoryOutlineView.h"

#include <QCoreApplication>
#include <gtest/gtest.h>

using namespace vela;
using namespace vela::testing;

namespace {

struct Panel {
    explicit Panel(int sources) {
        for (int i = 0; i < sources; ++i) addPicture(show, QString::number(i), {64, 36}, QColor::fromHsv(i, 255, 255));
        controller = make<HYSourceRepositoryViewController>(show);
        controller->view()->resize(248, 900);
        controller->view()->show();
        controller->sourcesView()->scrollToRow(sources);
    }
    ~Panel() {
        controller->cleanup();
        show->cleanup();
    }
    void select() {
        controller->sourcesView()->selectRows({controller->sourcesView()->rowCount() - 1 - ++turn % 2});
        QCoreApplication::processEvents();
    }
    void add() {
        added = addPicture(show, "New", {64, 36}, Qt::red);
        QCoreApplication::processEvents();
    }
    void remove() {
        show->sourceRepository->removeSource(added);
        QCoreApplication::processEvents();
    }

    const Ref<HYDocument> show = make<HYDocument>();
    Ref<HYSourceRepositoryViewController> controller;
    Ref<HYSource> added;
    int turn = 0;
};

TEST(SourcesPanel, TakesNoLongerWithManySources) {
    Panel small(20), large(200);

    Ratios selecting, adding;
    const int selectSmall = selecting.add("select among 20", [&] { small.select(); });
    const int selectLarge = selecting.add("select among 200", [&] { large.select(); });
    selecting.run(51);
    const auto addTo = [&](const char* name, Panel& panel) {
        return adding.add(
            name, [&panel] { panel.add(); }, [&panel] { panel.remove(); });
    };
    const int addSmall = addTo("add to 20", small), addLarge = addTo("add to 200", large);
    adding.run(31);
    EXPECT_TRUE(selecting.atMost(selectLarge, selectSmall, 2));
    EXPECT_TRUE(adding.atMost(addLarge, addSmall, 2));
}

} // namespace
