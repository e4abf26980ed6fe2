#pragma once

#include "app/core/rendering/compositions/HYRenderer.h"
#include "app/core/rendering/compositions/InputBindings.h"
#include "app/core/rendering/compositions/PortClasses.h"
#include "app/core/rendering/compositions/SourceBindings.h"
#include "app/core/rendering/compositions/SourceFeeder.h"

#include <QSet>

namespace vela {

class HYFileReference;

// What an input has: a source, a file of the document, or a value. An account is there by its UUID.
struct InputContent {
    QVariant value; // with a file its path, which nobody has to give
    Ref<RenderedSource> source;
    Ref<HYFileReference> file;
    bool operator==(const InputContent& other) const = default;
};

// The renderer of a composition that speaks the port protocol (PortProtocol.h): the base of layers, variants and
// filters. What its ports are for is settled when it is made.
class HYProtocolRenderer : public HYRenderer, public HYSourceOfCreationProtocol {
public:
    explicit HYProtocolRenderer(const CompositionRef& composition);
    // Inputs for which the template brings a picture get it as their default source.
    explicit HYProtocolRenderer(const Ref<HYCompositionTemplate>& compositionTemplate);
    void cleanup() override;

    const PortClasses& ports() const { return ports_; }
    QString compositionIdentifier() const { return compositionIdentifier_; }
    bool isStaticContent() const { return isStaticContent_; }
    HYSourceOfCreation creator() const override { return creator_; }
    void setCreator(HYSourceOfCreation creator) override { creator_ = creator; }

    // Whether an input was set since the last render began.
    bool hasChanged() const { return hasChanged_; }
    // Whether a render at that time would show a change: also one of a source or an account. It doesn't count that the
    // composition moves by itself. Tells the sources the time, as a render does, and waits for none: while it draws,
    // the answer is no.
    bool isDue(double time, double frameDuration);

    // When the composition's own time begins, on the clock of a render. Its sources go by that clock, as others may
    // show them, too. For the thread that draws.
    double beginning = 0;
    // The input CompositionInputImageKey gets its source's picture as it is before the filters.
    std::atomic<bool> renderUnfilteredVideo = false;

    InputContent input(const QString& key) const;
    // For a hand that chooses for an input, and for who chooses in its place: with what follows from the choice. What
    // the system feeds stays as it is.
    virtual void setInput(const InputContent& content, const QString& inputKey);
    // The next two are for what was chosen elsewhere, and is only put where it belongs.
    bool setValue(const QVariant& value, const QString& inputKey) override;
    // Sources, by input. False for an empty key; binding what is bound already changes nothing. While the sources are
    // active the new one takes over the old one's work. Observers of "sources" and "allSources" hear of it.
    bool setSource(const Ref<RenderedSource>& source, const QString& inputKey);
    Ref<RenderedSource> sourceForInputKey(const QString& key) const { return sources_.source(key); }
    SourceBindings::Sources allSources() const { return sources_.sources(); }
    Ref<RenderedSource> defaultSourceForInputKey(const QString& key) const { return sources_.defaultSource(key); }
    void setDefaultSource(const Ref<RenderedSource>& source, const QString& key) {
        sources_.setDefaultSource(source, key);
    }
    // From here on the bound sources work for that target, and so does what is bound later.
    void activateSourcesForRenderingTarget(HYRenderingTarget target) { sources_.activate(target); }
    void deactivateSources() { sources_.deactivate(); }
    bool sourcesActive() const { return sources_.isActive(); }
    bool shouldActivateSourceForInputKey(const QString& key) const { return sources_.shouldActivate(key); }
    QStringList inputKeysUsingSource(const RenderedSource* source) const; // in the order of `sourceInputKeys`
    // Whether the composition has no use for the input just now, as of the last render.
    bool hidesInput(const QString& key) const;
    // The type identifiers that the composition names for the input, as one text; empty when it names none.
    QString acceptedSourcesForInputKey(const QString& key) const;
    bool acceptsSource(const RenderedSource& source, const QString& inputKey) const;
    // The one of the keys that the composition names for its sound; empty for none.
    QString inputKeyForVideoSourceProvidingAudioInInputKeys(const QStringList& keys) const;
    // Tells the bound sources the time, and the composition their pictures and what it asks about them. Each render
    // does this by itself.
    void refreshVideoInputsWithTime(double time, double frameDuration);
    // Empties all source inputs until the next render; the sources stay bound.
    void clearVideoInputs();

    Ref<HYFileReference> fileReferenceForInputKey(const QString& key) const { return fileReferences_.value(key); }
    QList<Ref<HYFileReference>> allFileReferences() const { return fileReferences_.values(); }

    // A signal is on for one program render and one preview render, whichever comes first for each. What this thread
    // has written before is there by then.
    void scheduleSignalForInputKey(const QString& key);
    // Whether one waits for both.
    bool hasUnseenSignals() const;
    // Of a variant that comes or goes: what one of the two has followed is no news for the other any more.
    void forgetSeenSignals();
    // Right before a render: gives the signals that wait for this target to the renderer that draws.
    void setValueForSignalInputKeysForType(bool isProgram, HYProtocolRenderer& renderer);
    // After that: a hand at this machine has asked the composition for something in another way.
    void followHand() { cause_ = Cause::Hand; }

    // One frame: feeds the inputs, draws, takes the signals back and does what the composition's outputs command.
    virtual bool renderAtTime(Canvas& canvas, double time, double frameDuration, const RenderArguments& arguments = {});
    // Renders with a duration of 0.
    bool renderAtTime(Canvas& canvas, double time, const RenderArguments& arguments = {}) final;

    // Takes over sources, files and values of another renderer of the composition.
    void syncValuesFromRenderer(const HYProtocolRenderer& other);
    // Values from remote control: colours as dictionaries, signals by what is not false, and sources by what the lookup
    // knows them by. It answers null for an unknown one, which empties the input.
    using SourceLookup = std::function<Ref<RenderedSource>(const QString& identifier)>;
    void applyInputValues(const QVariantMap& values, const SourceLookup& lookup);
    // What is stored: neither sources nor what the system feeds.
    QVariantMap propertyListFromInputValues() const override;
    QVariantMap propertyListFromOutputValues() const;
    void setPreviewMode(bool isPreview);
    // Of the mouse cursor that the composition wants over its picture, for cursorWithName; none when it never asks.
    std::optional<QString> cursorName() const;

    // "sources" is a dictionary by input, "allSources" a list.
    bool hasKey(const QString& key) const override;
    QVariant valueForUndefinedKey(const QString& key) const override;
    QStringList keyPathsAffecting(const QString& key) const override;

protected:
    // An input has something else than before, or a signal; or its file has moved. On the thread that made the change.
    virtual void inputDidChange(const QString& /*key*/, const InputContent& /*before*/) { needsRender(); }
    void needsRender() override { hasChanged_ = true; }
    // After a render: gives the renderer's inputs what the composition writes into them. That is a step of undo only if
    // a hand has asked for it, and what the composition makes of an edit belongs to that.
    void writeInputsOf(HYProtocolRenderer& renderer) const;
    void setup() override;
    QVariantMap systemValues() const override;

private:
    void provideDefaultSources();
    void prepareNewInstance();
    void controlSources();
    void bindFile(const Ref<HYFileReference>& file, const QString& inputKey);
    void setIfThere(const QVariant& value, const QString& inputKey);

    const PortClasses ports_;
    QString compositionIdentifier_;
    bool isStaticContent_ = false;
    std::atomic<bool> hasChanged_ = true;
    std::atomic<HYSourceOfCreation> creator_ = HYSourceOfCreation::Restored;
    SourceBindings sources_;
    SourceFeeder feeder_{*this, ports_.sourceInputKeys}; // under the state lock
    InputBindings<HYFileReference> fileReferences_;
    InputBindings<Token> fileObservations_;

    struct Signals {
        QSet<QString> keys;
        bool areByHand = false;
    };
    QSet<QString> unseenSignals() const; // with the mutex held
    mutable std::mutex signalsMutex_;
    Signals signalsForProgram_, signalsForPreview_;
    enum class Cause { None, Edit, SignalFromElsewhere, Hand };
    Cause cause_ = Cause::None; // of what the composition writes in this render; of the thread that draws
};

// Posted on the main thread when an input has got another source. The user info names the input and has the
// source, if there is one.
inline const QString HYProtocolRendererVideoSourceDidChangeNotification =
    QStringLiteral("HYProtocolRendererVideoSourceDidChangeNotification");
// Likewise for files, on the thread that made the change.
inline const QString HYProtocolRendererFileReferenceDidChangeNotification =
    QStringLiteral("HYProtocolRendererFileReferenceDidChangeNotification");
inline const QString HYProtocolRendererInputKey = QStringLiteral("inputKey");
inline const QString HYProtocolRendererVideoSourceKey = QStringLiteral("videoSource");
inline const QString HYProtocolRendererFileReferenceKey = QStringLiteral("fileReference");

} // namespace vela
