#pragma once

#include "app/core/outputs/HYOutputDestinationContext.h"
#include "app/core/show/Field.h"
#include "platform/object/Property.h"

namespace vela {

class HYPersistableProtocol {
public:
    virtual ~HYPersistableProtocol() = default;
    virtual QVariantMap dictionaryRepresentation() const = 0;
    // What is missing or of a wrong type stays as it is.
    virtual void restoreWithDictionary(const QVariantMap& dictionary) = 0;
    // The form that may leave the computer.
    virtual QVariantMap privacySensitiveDictionaryRepresentation() const { return dictionaryRepresentation(); }
};

class HYRestoreDataToDefaultValuesProtocol {
public:
    virtual ~HYRestoreDataToDefaultValuesProtocol() = default;
    virtual void restorePropertyValuesToDefaultValues() = 0;
};

// The base of settings that lie below an output's own. Changed on the main thread, or by the thread that reads the
// show.
class HYStreamContextProvider : public Object,
                                public HYOutputDestinationContextProvider,
                                public HYPersistableProtocol,
                                public HYRestoreDataToDefaultValuesProtocol {
public:
    explicit HYStreamContextProvider(const Ref<HYOutputDestinationContext>& context = nullptr) : context_(context) {}

    // Takes over the context of the settings above these; null takes it away.
    virtual void setDelegate(const HYOutputDestinationContextProvider* delegate);
    // Null without a delegate, as is the undo manager.
    Ref<HYOutputDestinationContext> context() const final;
    Ref<HYUndoManager> undoManager() const;

    // Between these two, changes of the `fields` can be undone. A second call does nothing.
    virtual void addKVOObservers();
    virtual void removeKVOObservers();
    bool isKVORegistered() const { return isKVORegistered_; }

protected:
    virtual const Fields& fields() const;
    // The text for the key "UndoActionStreamSettings<suffix>".
    static QString undoName(const char* suffix, const char* text);

private:
    mutable std::mutex contextMutex_;
    Ref<HYOutputDestinationContext> context_;
    bool isKVORegistered_ = false;
    std::vector<Token> undoTokens_;
};

} // namespace vela
