#include "app/window/opengl/HYRenderingEngineManager.h"

#include "platform/data/UserDefaults.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Log.h"

#include <QGuiApplication>

namespace vela {

namespace {

const QString DefaultRendererIDKey = QStringLiteral("com.nemba.Marbeck.DefaultRendererID");

bool mayUseOpenGL() {
    const UserDefaults& defaults = UserDefaults::standard();
    return QGuiApplication::platformName() == "xcb" &&
           (!defaults.value(HYPresentWithOpenGL).isValid() || defaults.boolValue(HYPresentWithOpenGL));
}

} // namespace

HYRenderingEngineManager& HYRenderingEngineManager::sharedRenderingEngineManager() {
    static const auto& manager = *new Ref<HYRenderingEngineManager>(
        make<HYRenderingEngineManager>(mayUseOpenGL() ? findGraphicsCards() : QList<GraphicsCard>()));
    return *manager;
}

void HYRenderingEngineManager::whenReady(std::function<void(HYRenderingEngineManager&)> handler) {
    runOpenGL(Queue::global(), [handler] {
        Queue::main().async([handler, manager = &sharedRenderingEngineManager()] { handler(*manager); });
    });
}

void HYRenderingEngineManager::setup() {
    for (const GraphicsCard& card : cards_)
        velaLog(LogRendering, 3, QStringLiteral("Renderer: %1, OpenGL %2").arg(card.name, card.version));
    const auto stored = int(UserDefaults::standard().integerValue(DefaultRendererIDKey));
    usedRendererID = rendererIDs().contains(stored) ? stored : rendererIDs().value(0);
    const auto announce = [this](int) {
        // A launch without a display does not forget the choice.
        if (!cards_.isEmpty()) UserDefaults::standard().setValue(DefaultRendererIDKey, usedRendererID());
        NotificationCenter::shared().post(HYRenderingEngineManagerVirtualScreenDidChangeNotification, this,
                                          {{"virtualScreen", usedVirtualScreen()}});
    };
    choiceObservation_ = usedRendererID.observe(this, announce, Initial | New);
}

const GraphicsCard* HYRenderingEngineManager::presentingCard() const {
    if (cards_.isEmpty()) return nullptr;
    const GraphicsCard& card = cards_[usedVirtualScreen()];
    return card.isAccelerated() || UserDefaults::standard().boolValue(HYPresentWithOpenGL) ? &card : nullptr;
}

QList<int> HYRenderingEngineManager::rendererIDs() const {
    QList<int> identifiers;
    for (const GraphicsCard& card : cards_) identifiers.append(card.rendererID);
    return identifiers;
}

QVariantMap HYRenderingEngineManager::infoForRendererID(int rendererID) const {
    const auto card = std::ranges::find(cards_, rendererID, &GraphicsCard::rendererID);
    if (card == cards_.end()) return {};
    QVariantMap info{{HYRenderingEngineManagerRendererName, card->name},
                     {HYRenderingEngineManagerRendererDisplayName, displayNameForOpenGLRendererName(card->name)},
                     {HYRenderingEngineManagerRendererVersion, card->version}};
    if (!card->driver.isEmpty()) info.insert(HYRenderingEngineManagerRendererDriver, card->driver);
    return info;
}

int HYRenderingEngineManager::virtualScreenForRendererID(int rendererID) const {
    return std::max(0, int(rendererIDs().indexOf(rendererID)));
}

QString HYRenderingEngineManager::displayNameForOpenGLRendererName(QString name) {
    return name.remove(QStringLiteral(" OpenGL Engine"));
}

} // namespace vela
