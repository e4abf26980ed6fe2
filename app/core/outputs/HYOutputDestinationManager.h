#pragma once

#include "app/core/outputs/HYOutputDestination.h"

#include <map>

namespace vela {

// The outputs of a show, in the user's order. Read on any thread. It is changed by the thread that reads the show, and
// after that by the main thread.
class HYOutputDestinationManager : public Object, public HYHasSourceUses {
    ListProperty<Ref<HYOutputDestination>> outputs_{this, "outputDestinations"};

public:
    using Outputs = QList<Ref<HYOutputDestination>>;
    using OutputType = HYShowStateProvider::OutputType;

    // The show's source repository is there already.
    explicit HYOutputDestinationManager(const Ref<HYOutputDestinationContext>& context) : context_(context) {}
    const Ref<HYOutputDestinationContext>& context() const { return context_; }
    // Stops, removes and ends all outputs. Their writers close by themselves: see HYOutputDispatcher.
    void cleanup();

    const ListProperty<Ref<HYOutputDestination>>& outputDestinations = outputs_;
    Outputs toArray() const { return outputs_; }
    // In any spelling of the UUID. Null for an unknown one.
    Ref<HYOutputDestination> outputDestinationForUUID(const QString& uuid) const;
    Outputs outputDestinationsOfType(OutputType type) const;
    bool outputDestinationsAreLiveWithType(OutputType type) const;
    bool outputDestinationsAreReadyToGoLiveWithType(OutputType type) const;
    // As HYShowStateProvider has it.
    QVariant getValueOfProperty(unsigned property, unsigned outputType) const;
    bool hasOutputDestinationsRequestingUserAttention() const;
    QList<HYSourceUse> uses(const Ref<HYSource>& source) const override;

    // The highest state among the outputs of that type: one that is live counts before one that is ready.
    Property<HYLiveState> recordState{this, "recordState"}, streamState{this, "streamState"};
    Property<HYLiveState> playoutState{this, "playoutState"}, fullscreenState{this, "fullscreenState"};
    Property<HYLiveState> ndiSenderState{this, "ndiSenderState"}, webRTCOutputState{this, "webRTCOutputState"};

    // Start, or stop, the outputs that do so with the show.
    void startAll();
    void stopAll();
    void restoreActivity();
    // When the show closes or the application quits: stops all of them at once, and none starts again.
    void stopForGood();

    // Each is one step of undo. An index beyond the end, or negative, is the end.
    Ref<HYOutputDestination> addOutputDestination(const HYOutputDestinationTemplate& kind, const QString& title = {},
                                                  int index = -1);
    // The copy stands behind the original.
    Ref<HYOutputDestination> duplicateOutputDestination(const Ref<HYOutputDestination>& output);
    // Removes the output. If it runs it is stopped first.
    void removeOutputDestination(const Ref<HYOutputDestination>& output);
    // `index` is its place afterwards.
    void moveOutputDestination(const Ref<HYOutputDestination>& output, int index);

    // With those of kinds that are not known here, at their places.
    QVariantList dictionaryRepresentations() const;
    // Whether the kind of a stored output is known here.
    static bool canMake(const QVariantMap& stored);
    // Restoring replaces the list, and tells of no single output that it adds.
    void restoreWithDictionaryRepresentations(const QVariantList& dictionaries);
    // Older shows have no UUIDs for their outputs: each gets the same one whenever that show is read.
    void restoreWithBackwardsCompatibleDictionary(const QVariantMap& documentState, const QUuid& show);
    // Under which older shows keep the settings of one output each.
    static QStringList backwardsCompatibleKeys();

protected:
    void setup() override;

private:
    struct UnknownOutput {
        int place;
        QVariant stored;
    };

    Ref<HYOutputDestination> makeOutput(const HYOutputDestinationTemplate& kind, const QVariantMap& stored) const;
    void insert(const Ref<HYOutputDestination>& output, int index, const QString& actionName);
    void remove(const Ref<HYOutputDestination>& output, const QString& actionName);
    void attach(const Ref<HYOutputDestination>& output, int index);
    void detach(const Ref<HYOutputDestination>& output);
    void removeAll();
    void registerUndo(const QString& actionName, std::function<void(HYOutputDestinationManager&)> undo);
    void updateLiveStates();
    void tellShow(const QString& notification) const;
    void post(const QString& notification, const Ref<HYOutputDestination>& output = nullptr) const;

    const Ref<HYOutputDestinationContext> context_;
    std::map<const HYOutputDestination*, std::vector<Token>> observations_;
    mutable std::mutex mutex_; // for the next
    QList<UnknownOutput> unknown_;
};

// Posted with the manager as sender, on the thread that makes the change. The first two name the output.
inline const QString HYDocumentDidAddOutputDestinationNotification =
    QStringLiteral("HYDocumentDidAddOutputDestinationNotification");
inline const QString HYDocumentWillRemoveOutputDestinationNotification =
    QStringLiteral("HYDocumentWillRemoveOutputDestinationNotification");
inline const QString HYDocumentOutputDestinationUserInfoKey = QStringLiteral("HYDocumentOutputDestinationUserInfoKey");
// Undo was to remove an output, which runs and so stays.
inline const QString HYDocumentDidKeepOutputDestinationNotification =
    QStringLiteral("HYDocumentDidKeepOutputDestinationNotification");
// After every change of the list.
inline const QString HYOutputDestinationManagerContentDidChangeNotification =
    QStringLiteral("HYOutputDestinationManagerContentDidChangeNotification");

} // namespace vela
