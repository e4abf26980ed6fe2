#include "app/kinds/writers/encoders/HYStreamContextProvider.h"

#include "app/core/undo/HYUndoManager.h"
#include "platform/data/Bundle.h"

namespace vela {

void HYStreamContextProvider::setDelegate(const HYOutputDestinationContextProvider* delegate) {
    const auto context = delegate ? delegate->context() : nullptr;
    std::lock_guard lock(contextMutex_);
    context_ = context;
}

Ref<HYOutputDestinationContext> HYStreamContextProvider::context() const {
    std::lock_guard lock(contextMutex_);
    return context_;
}

Ref<HYUndoManager> HYStreamContextProvider::undoManager() const {
    const auto found = context();
    return found ? found->undoManager() : nullptr;
}

void HYStreamContextProvider::addKVOObservers() {
    if (std::exchange(isKVORegistered_, true)) return;
    undoTokens_ = fields().registerUndo(*this, [this] { return undoManager(); });
}

void HYStreamContextProvider::removeKVOObservers() {
    isKVORegistered_ = false;
    undoTokens_.clear();
}

const Fields& HYStreamContextProvider::fields() const {
    static const Fields none;
    return none;
}

QString HYStreamContextProvider::undoName(const char* suffix, const char* text) {
    return Bundle::main().localizedString(QStringLiteral("UndoActionStreamSettings") + suffix, text);
}

} // namespace vela
