#pragma once

#include "app/core/interfaces/RenderedSource.h"
#include "app/core/rendering/HYRenderingTarget.h"
#include "app/core/show/Field.h"
#include "app/core/sources/HYSourceCategory.h"
#include "platform/frames/MediaTime.h"
#include "platform/object/Property.h"
#include "platform/object/WeakList.h"

#include <QIcon>
#include <QUrl>
#include <array>

class QKeyEvent;

namespace vela {

class FrameSchedule;
class HYAsyncImageBufferUploader;
class HYFilter;
class HYProtocolRenderer;
class HYSource;
class Show;
class SourceFilters;
class SourceStatistics;
class SourceSuppliers;
class SourceTally;
class Troubles;
using VideoFrameRef = std::shared_ptr<NMVideoFrame>;

// Hears of every frame of a source. A frame may be null.
class HYSourceDelegate {
public:
    virtual ~HYSourceDelegate() = default;
    // As it comes, on the producer's thread, also while the source is not active.
    virtual void videoSourceDidReceiveFrame(HYSource&, const VideoFrameRef&) {}
    // Filtered and ready to draw, on the thread that made it so.
    virtual void videoSourceDidScheduleFrame(HYSource&, const VideoFrameRef&) {}
};

// The base of everything that a show can show or play. Changed on the main thread, read on any.
//
// A kind answers `category` and `type`, lists its settings in `fields`, starts its producer in `didActivate`, hands
// each frame to `setVideoFrameAndApplyFilter`, stops in `didDeactivate`, and adds itself with `addSourceKind`. One with
// sound derives from AudibleSource. Overrides of what is not pure call the base; what else there is to override stands
// in RenderedSource.
//
// Beside the properties these keys are observed: "identifier", "name", "tallyState", "hasVideo", "hasAudio", "isKnown",
// "summaryLine", "isAvailableForUse". The summary follows the fields; for more a kind overrides `keyPathsAffecting`.
class HYSource : public Object, public RenderedSource, public HYSourceOfCreationProtocol {
public:
    // Null for a source that belongs to no show; one is made so to describe the kind's fields.
    explicit HYSource(const Ref<Show>& show);
    ~HYSource() override;
    // Once, when it leaves its show. An active source is told `didDeactivate` first, and never starts again.
    virtual void cleanup();
    bool isCleanedUp() const { return isCleanedUp_; }
    Ref<Show> show() const { return show_.lock(); }

    // ---- Who it is

    QString identifier() const final { return identifier_; }
    // Only before it joins a repository.
    void setIdentifier(const QString& identifier) { identifier_ = identifier; }
    void unsafeRenewIdentifier();
    QString identifierWithDocument(const Show& show) const; // for remote control
    // The user's, else the fallback, else "Unknown".
    QString name() const override;
    // Empty goes back to the fallback.
    void setName(const QString& name);
    Property<QString> nameFallback{this, "nameFallback"};
    Property<quint64> sourceNumber{this, "sourceNumber", 1}; // among those of its class
    HYSourceOfCreation creator() const override { return creator_; }
    void setCreator(HYSourceOfCreation creator) override { creator_ = creator; }

    QString typeIdentifier() const override; // the kind's
    virtual HYSourceCategory category() const = 0;
    virtual bool hasVideo() const { return isVideoSource(); }
    bool isKnown() const override { return isKnown_; }
    virtual bool hasAlpha() const { return false; }
    virtual QSize expectedVideoFrameSize() const;              // that of the latest frame
    virtual MediaTime expectedFrameRate() const { return {}; } // the duration of a frame
    virtual QString summaryLine() const { return {}; }
    virtual QString sortKeyLevel1() const { return QStringLiteral("Z"); }
    virtual QString sortKeyLevel2() const { return name(); }
    virtual bool isMeetingParticipant() const { return false; }
    // Of a source that is drawn by a composition.
    virtual Ref<HYProtocolRenderer> composition() const { return nullptr; }
    virtual QString compositionIdentifier() const { return {}; }
    bool isPlaceholderSource() const;
    QString description() const override;

    Property<bool> keepActive{this, "keepActive"}; // the producer goes on while nobody shows it, if the kind can
    Property<bool> isExpanded{this, "isExpanded", true}, filtersExpanded{this, "filtersExpanded"};
    Property<bool> isApplicationProvided{this, "isApplicationProvided"}; // saved only when something needs it
    Property<bool> isLayerProvided{this, "isLayerProvided"};
    Property<bool> hideFromSourceRepository{this, "hideFromSourceRepository"};
    Property<Ref<Troubles>> troubles{this, "troubles"}; // only read; "app/base/shell/events/Troubles.h"
    Property<bool> hasPTZSupport{this, "hasPTZSupport"};
    ListProperty<QVariant> ptzPositions{this, "ptzPositions"}; // dictionaries that only the camera's settings read

    Property<QIcon> sourceRepositoryIcon{this, "sourceRepositoryIcon"}, bigPreviewIcon{this, "bigPreviewIcon"};
    Property<QIcon> fileTypeIcon{this, "fileTypeIcon"}, layerSettingIcon{this, "layerSettingIcon"};
    virtual QIcon defaultLayerSettingIcon() const { return {}; }
    virtual void updateQuicklookInformation() {}
    virtual QUrl previewItemURL() const { return {}; }

    // ---- Saving, undo, remote control. The base does all of it for the kind's `fields`.

    static const Fields fields;
    // One of these two follows `make`: for a source that the user makes, once it has its number, or for a stored one.
    virtual void setupAsNewSource() {}
    // Fails for another identifier. Values of a wrong type are passed over; filters replace those that are there.
    virtual Result<void> setupWithProperties(const QVariantMap& properties);
    // When all sources of the show are there: gives the filters theirs, which `find` knows by their stored identifiers.
    void updateFilterWithSourcesWithProperties(const QVariantMap& properties,
                                               const std::function<Ref<HYSource>(const QString&)>& find);
    virtual QVariantMap dictionaryRepresentation() const;
    virtual QVariantMap pasteboardPropertyList() const { return dictionaryRepresentation(); }
    // Whether this source stands for the stored one, so that no second one is needed.
    virtual bool isEquivalentToDictionaryRepresentation(const QVariantMap&) const { return false; }
    virtual void determineSavingDependencies(QVariantMap& dependencies) const;
    virtual bool isUsingSource(const HYSource* source) const;

    virtual QMap<QString, QString> undoablePropertiesAndActionNames() const;
    // Calls nest.
    void disableUndoRegistration() { ++disableUndoCounter_; }
    void enableUndoRegistration() { --disableUndoCounter_; }
    bool isUndoRegistrationEnabled() const { return disableUndoCounter_ == 0; }

    // A kind with parameters that are no fields hides this with its own, which calls its base's first.
    static void addSourceParameterDescriptions(QVariantList&) {}
    virtual void addSourceSpecificAPIData(QVariantMap& attributes) const;
    virtual void updateWithAPIData(const QVariantMap& attributes);
    virtual QStringList availableActions() const { return {}; }
    virtual Result<void> performAction(const QString& action);

    // ---- Being used

    void activateForRenderingTarget(HYRenderingTarget target) override;
    void deactivateForRenderingTarget(HYRenderingTarget target) override;
    Property<bool> active{this, "active"}; // some target holds it; only read
    // The foremost of those that hold it.
    virtual HYRenderingTarget renderingTarget() const { return renderingTarget_; }
    void updateTallyState(HYTallyState state, const Object* holder) override;
    HYTallyState tallyState() const final { return tallyState_; }

    // The first time that an active source is told stays, until `stopRolling`.
    void startRolling(double time) override;
    virtual void stopRolling();
    bool isRolling() const { return !std::isnan(rollStart_.load()); }
    double rollTimeOffset() const;

    void processMetaData(const QVariantMap& metaData) override;
    void processPTZValues(const QVariantMap& values) final;
    // False unless the source is a HYMediaControllable and does it.
    bool processMediaControlCommand(const QString& command);

    // ---- Frames

    // From the producer, on any thread; never waits. Null: there is no picture. The frame is filtered and made ready to
    // draw elsewhere, and only while the source is active or needs no schedule.
    void setVideoFrameAndApplyFilter(const VideoFrameRef& frame);
    // Past filters, statistics and conversion.
    void scheduleVideoFrame(const VideoFrameRef& frame);
    // False for kinds whose frames have no pace: everybody gets the latest.
    virtual bool shouldUseFrameScheduler() const { return true; }
    // Whether its pictures pass the filters also while nobody shows it, as that of a source that stands still.
    virtual bool worksUnseen() const { return !shouldUseFrameScheduler(); }
    // For a restart: forgets the frames that wait, also those on their way through the filters.
    virtual void resetScheduledFrameBuffer();
    // A producer may stand still, but what its filters show must not: they get the last frame again when they would
    // make another picture of it. Overrides call this.
    void cycleWithLayerTime(double time, double frameDuration) override;
    VideoFrameRef getVideoFrameForTime(double time) override;
    // The latest ones: as it came, and after the filters.
    VideoFrameRef unfilteredVideoFrame() const override { return unfilteredVideoFrame_; }
    VideoFrameRef videoFrame() const;
    // Held weakly.
    void addDelegate(const Ref<HYSourceDelegate>& delegate) { delegates_.add(delegate); }
    void removeDelegate(const HYSourceDelegate* delegate) { delegates_.remove(delegate); }
    virtual QVariantMap getPerformanceData() const;

    // ---- Filters

    // Changes the filters and keeps their hot keys: "app/core/sources/base/SourceFilters.h". The next three only tell
    // of it.
    SourceFilters& filterChain() const { return *filterChain_; }
    ListProperty<Ref<HYFilter>> filters{this, "filters"};
    Property<bool> hasNonOpaqueFilter{this, "hasNonOpaqueFilter"};
    Computed<bool> canAddFilter{this, "canAddFilter", {"hasVideo", "filters"}, [this] { return hasRoomForFilter(); }};
    // Whether it was the hot key of a filter's input.
    bool handleKeyEquivalent(const QKeyEvent& event);

    bool hasKey(const QString& key) const override;
    QVariant valueForUndefinedKey(const QString& key) const override;
    bool setValueForUndefinedKey(const QString& key, const QVariant& value) override;
    QStringList keyPathsAffecting(const QString& key) const override;

protected:
    void setup() override;
    // Around the time in which any target holds it. On the thread of whoever switches, one call at a time.
    virtual void didActivate();
    virtual void didDeactivate();
    // For a kind whose frames now come from elsewhere: what was measured says nothing of them.
    void resetPerformanceMetering();
    // For a source that stands still: whether its picture has passed the filters as they are now. Sees to it if not.
    bool bringFilteredPicture();
    // A kind whose `composition` has become another one says so.
    void compositionDidChange();
    // For a producer that goes on while nobody shows the source: begins with the picture of this moment, and not with
    // the last that was shown.
    void beginWithNewestPicture();
    // All four icons, from the artwork of that type. The first follows the source's number.
    void setNumberedIcons(const QString& imageType);
    void setIcons(const QString& imageType, std::optional<int> number = {});

    Property<bool> isKnown_{this, "isKnown", true};

private:
    friend class SourceFilters;
    friend class SourceSuppliers;
    void changeActivations(HYRenderingTarget target, int change);
    void passOn(const VideoFrameRef& frame, uint64_t ticket);
    void filterAgainIfDue(double standing, double frameDuration);
    void frameIsReady(const VideoFrameRef& frame, uint64_t ticket);
    bool hasRoomForFilter() const;
    void restoreSourceNumber(const QVariant& stored);
    Result<void> checkIdentifier(const QVariant& stored) const;
    Token postOnChange(const QString& key, const QString& notification);

    const Weak<Show> show_;
    Property<QString> identifier_{this, "identifier"}, storedName_{this, "storedName"};
    Property<HYTallyState> tallyState_{this, "tallyState", HYTallyStateOff};
    Property<VideoFrameRef> unfilteredVideoFrame_{this, "unfilteredVideoFrame"};
    std::atomic<HYSourceOfCreation> creator_ = HYSourceOfCreation::Restored;
    std::atomic<int64_t> disableUndoCounter_ = 0;
    std::atomic<double> rollStart_ = NAN;
    std::atomic<bool> isCleanedUp_ = false;
    std::atomic<uint64_t> awaited_ = 0; // the ticket of a standing picture that is on its way

    std::recursive_mutex activationMutex_; // held while the kind starts and stops; the way of frames never takes it
    std::array<int, HYRenderingTargetEmbedded + 1> activations_{}; // by target
    std::atomic<HYRenderingTarget> renderingTarget_ = HYRenderingTargetNone;

    const std::unique_ptr<FrameSchedule> schedule_;
    const std::unique_ptr<SourceStatistics> statistics_;
    const std::unique_ptr<SourceTally> tally_;
    const std::unique_ptr<SourceFilters> filterChain_;
    const std::unique_ptr<SourceSuppliers> suppliers_;
    std::unique_ptr<HYAsyncImageBufferUploader> bufferUploader_;
    WeakList<HYSourceDelegate> delegates_;
    Token observations_[4], numberObservation_;
};

// Changes of the source are not undone as long as this lives.
class SourceUndoDisabled {
public:
    explicit SourceUndoDisabled(HYSource& source) : source_(source) { source_.disableUndoRegistration(); }
    ~SourceUndoDisabled() { source_.enableUndoRegistration(); }
    SourceUndoDisabled(const SourceUndoDisabled&) = delete;

private:
    HYSource& source_;
};

inline const QString HYSourcePasteboardType = QStringLiteral("com.nemba.marbeck.source");
inline const QString HYPlaceholderCompositionIdentifier = QStringLiteral("com.nemba.marbeck.source.placeholder");
// Stored in place of a source's identifier: the input has its default source.
inline const QString HYVideoSourceInputKeyDefaultValue = QStringLiteral("HYVideoSource_InputKeyDefaultValue");

// Posted on the main queue, with the source as sender.
inline const QString HYSourceNameDidChangeNotification = QStringLiteral("HYSourceNameDidChangeNotification");
inline const QString HYSourceTallyStateDidChangeNotification =
    QStringLiteral("HYSourceTallyStateDidChangeNotification");
// Posted at once. The user info has the source too, under "HYSource".
inline const QString HYSourceAddedFilterNotification = QStringLiteral("HYSourceAddedFilterNotification");
inline const QString HYSourceRemovedFilterNotification = QStringLiteral("HYSourceRemovedFilterNotification");
inline const QString HYSourceMovedFilterNotification = QStringLiteral("HYSourceMovedFilterNotification");

} // namespace vela
