// A variant of a composition that nobody has seen before, with its parameter view on the screen.
#pragma once

#include "app/core/layers/tests/LayersTest.h"
#include "app/window/editors/HYCompositionParameterView.h"
#include "app/window/editors/ParameterGroupView.h"
#include "app/window/editors/inputs/HYParameterViewController.h"
#include "platform/ui/Menu.h"

#include <QApplication>
#include <QClipboard>
#include <QTest>

namespace vela::testing {

class EditorsTest : public LayersTest {
protected:
    // `portStates` has limits and menus, by input.
    void edit(const QList<PassedPort>& ports, QVariantMap attributes = {}, const QVariantMap& portStates = {}) {
        const QString identifier = UUIDString(), path = folder_.filePath(identifier + ".qtz");
        attributes.insert({{"hy_LayerIdentifier", identifier}, {"name", "Title"}});
        QVariantMap root = compositionDictionary(ports, attributes), patch = root["rootPatch"].toMap();
        QVariantMap patchState = patch["state"].toMap();
        QVariantList nodes = patchState["nodes"].toList();
        for (int index = 0; index < ports.size(); ++index) {
            QVariantMap node = nodes[index].toMap(), state = node["state"].toMap(), port = state["port"].toMap();
            port.insert(portStates[ports[index].input].toMap());
            state["port"] = port;
            node["state"] = state;
            nodes[index] = node;
        }
        patchState["nodes"] = nodes;
        patch["state"] = patchState;
        root["rootPatch"] = patch;
        ASSERT_TRUE(writePropertyListFile(path, root));
        auto& repository = HYLayerTemplateRepository::sharedLayerTemplateRepository();
        repository.addTemplateAtURL(QUrl::fromLocalFile(path));
        layer = stack.insertLayerTemplate(repository.layerTemplate(identifier), 0);
        open(layer->editSetting());
        endTurn();
        undo->removeAllActions();
    }

    void open(const Setting& edited) {
        variant = edited;
        view.reset(HYCompositionParameterView::forLayerSetting(variant));
        view->resize(394, 800);
        view->show();
        view->activateWindow();
        render(*variant);
        ASSERT_TRUE(spinUntil([&] { return variant->patchProxyUI() && view->isActiveWindow(); }));
    }

    Ref<HYParameterViewController> editor(const QString& key) const {
        return view->parameterViewControllers().value(key);
    }
    template <typename T> T* control(const QString& key) const { return editor(key)->view()->findChild<T*>(); }
    QVariant value(const QString& key) const { return variant->valueForInputKey(key); }
    void endStep() {
        variant->inputUndo.finishStep();
        endTurn();
    }
    static void type(QWidget* field, const QString& text) {
        field->setFocus();
        QTest::keyClick(field, Qt::Key_A, Qt::ControlModifier);
        QTest::keyClicks(field, text);
    }
    // What that remote-control item of the input's editor puts on the clipboard.
    QString copied(const QString& key, const QString& title) {
        Menu menu;
        editor(key)->addRemoteControlItems(menu, {});
        QApplication::clipboard()->clear();
        if (MenuItem* item = menu.itemWithTitle(title)) item->perform();
        return QApplication::clipboard()->text();
    }

    Layer layer;
    Setting variant;
    std::unique_ptr<HYCompositionParameterView> view;
};

inline void sendMouse(QWidget* to, QEvent::Type type, QPointF place, Qt::KeyboardModifiers modifiers = {}) {
    QMouseEvent event(type, place, to->mapToGlobal(place), type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton,
                      type == QEvent::MouseButtonRelease ? Qt::NoButton : Qt::LeftButton, modifiers);
    QApplication::sendEvent(to, &event);
}

// Presses at the first place, moves over the others and lets go at the last.
inline void drag(QWidget* over, const QList<QPointF>& places, Qt::KeyboardModifiers modifiers = {}) {
    sendMouse(over, QEvent::MouseButtonPress, places.first(), modifiers);
    for (const QPointF& place : places.mid(1)) sendMouse(over, QEvent::MouseMove, place, modifiers);
    sendMouse(over, QEvent::MouseButtonRelease, places.last(), modifiers);
}

} // namespace vela::testing
