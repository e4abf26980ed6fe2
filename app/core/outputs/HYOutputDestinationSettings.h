#pragma once

#include "app/base/shell/events/Troubles.h"
#include "app/core/outputs/HYOutputDestinationContext.h"
#include "app/core/show/Field.h"
#include "app/core/show/Reach.h"
#include "platform/object/Property.h"

namespace vela {

// What the user has set for one output. Changed on the main thread, with undo.
//
// A kind lists its plain settings in `fields`; saving, undo and remote control follow from that. It answers `ready`
// and `summary`, which are observed by these names: they follow the fields, and whatever else an override of
// `keyPathsAffecting` adds. Overrides call the base.
class HYOutputDestinationSettings : public Object, public HYOutputDestinationContextProvider {
public:
    explicit HYOutputDestinationSettings(const Ref<HYOutputDestinationContext>& context) : context_(context) {}
    virtual void cleanup();
    Ref<HYOutputDestinationContext> context() const final { return context_; }

    Property<bool> startOnShowStart{this, "startOnShowStart"}, stopOnShowEnd{this, "stopOnShowEnd"};

    virtual bool ready() const { return false; }
    // What the user has yet to do before it can run, or should do; has no text when nothing is left. Follows both the
    // readiness and the summary. A kind that knows no more says `notSetUp`.
    virtual Trouble missing() const;
    static inline const QString notSetUp = QStringLiteral("This output is not set up yet.");
    virtual QString summary() const { return QStringLiteral("Abstract needs overwrite."); }
    virtual bool hasAudio() const { return true; }
    // Where the program goes, as far as the show names a place and not a device or an account.
    virtual QList<Reach> reaches() const { return {}; }
    // Where it could go after another choice of the user's, with what the show has for that.
    virtual QList<Reach> otherReaches() const { return {}; }

    virtual QVariantMap dictionaryRepresentation() const;
    // What is missing or of a wrong type stays as it is.
    virtual void restoreWithDictionary(const QVariantMap& dictionary);

    virtual QVariantMap apiRepresentation() const;
    virtual void updateWithApiRepresentation(const QVariantMap& attributes);
    // Asked of settings that nobody has changed, whose values are taken for the defaults.
    virtual void addOutputDestinationSettingsParameterDescriptions(QVariantList& descriptions) const;

    bool hasKey(const QString& key) const override;
    QVariant valueForUndefinedKey(const QString& key) const override;
    QStringList keyPathsAffecting(const QString& key) const override;

protected:
    void setup() override;
    // The kind's own.
    virtual const Fields& fields() const;

private:
    Fields allFields() const;

    const Ref<HYOutputDestinationContext> context_;
    std::vector<Token> undoTokens_;
};

} // namespace vela
