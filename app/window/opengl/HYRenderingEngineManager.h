#pragma once

#include "app/window/opengl/GraphicsCards.h"
#include "platform/object/Property.h"

namespace vela {

inline const QString HYRenderingEngineManagerRendererName = QStringLiteral("HYRenderingEngineManagerRendererName"),
                     HYRenderingEngineManagerRendererDisplayName =
                         QStringLiteral("HYRenderingEngineManagerRendererDisplayName"),
                     HYRenderingEngineManagerRendererVersion =
                         QStringLiteral("HYRenderingEngineManagerRendererVersion"),
                     HYRenderingEngineManagerRendererDriver = QStringLiteral("HYRenderingEngineManagerRendererDriver");
// After each choice, and once at the beginning. "virtualScreen" is the card's place in the list.
inline const QString HYRenderingEngineManagerVirtualScreenDidChangeNotification =
    QStringLiteral("HYRenderingEngineManagerVirtualScreenDidChangeNotification");
// A user default. True: also a software renderer presents. False: no driver is loaded. Read at launch.
inline const QString HYPresentWithOpenGL = QStringLiteral("HYPresentWithOpenGL");

// The graphics cards that were there at launch, and which of them the user has chosen. Any thread.
class HYRenderingEngineManager : public Object {
public:
    // The first call loads the drivers and others wait for it, so only within `runOpenGL`.
    static HYRenderingEngineManager& sharedRenderingEngineManager();
    // For the main thread, which never waits for a driver: gets the shared one there, later.
    static void whenReady(std::function<void(HYRenderingEngineManager&)> handler);
    explicit HYRenderingEngineManager(QList<GraphicsCard> cards) : cards_(std::move(cards)) {}

    // Set it to choose; the choice is stored. 0 without any card.
    Property<int> usedRendererID{this, "usedRendererID", 0};
    int usedVirtualScreen() const { return virtualScreenForRendererID(usedRendererID); }
    // The chosen card; null when pictures are better presented without it.
    const GraphicsCard* presentingCard() const;

    QList<int> rendererIDs() const;
    // Empty for one that is not listed, whose virtual screen is 0.
    QVariantMap infoForRendererID(int rendererID) const;
    int virtualScreenForRendererID(int rendererID) const;
    static QString displayNameForOpenGLRendererName(QString name);

protected:
    void setup() override;

private:
    const QList<GraphicsCard> cards_;
    Token choiceObservation_;
};

} // namespace vela
