#pragma once

#include "app/core/engines/HYProgramRenderingEngine.h"
#include "app/core/sources/HYSource.h"

namespace vela {

class HYPreciseTimer;
class HYVideoProvider;

enum class HYVideoProviderKind : unsigned { ProgramOut = 0, VideoSource = 1, LayerStack = 2, None = 3 };

// Makes the frame when it is wanted. It may be kept, and called later on any thread; null without a picture.
using FrameSupplier = std::function<RenderedFrameRef()>;

// Somebody who takes the pictures of a provider. Called on the program's thread or on a source's, which waits for it:
// starting, stopping or changing the provider from there is for the main thread to do.
class HYVideoProviderDelegate {
public:
    virtual ~HYVideoProviderDelegate() = default;
    virtual void videoProviderProvidesVideoFrame(HYVideoProvider& provider, const FrameSupplier& supplier) = 0;
    // In place of the frames of the program, from a provider of the kind None.
    virtual void videoProviderNoVideoSourceTick(HYVideoProvider&, const RenderedFrameRef& /*programFrame*/) {}
};

// Stands between one consumer of pictures and where they come from: the program, or one source. What was chosen stays
// chosen while it is missing. Changed on the main thread, read on any.
class HYVideoProvider : public Object, public HYProgramRenderingEngineDelegate, public HYSourceDelegate {
public:
    using Kind = HYVideoProviderKind;

    HYVideoProvider(const Ref<Show>& document, const Weak<HYVideoProviderDelegate>& delegate,
                    Kind providerType = Kind::ProgramOut, const QVariantMap& providerSettings = {});
    ~HYVideoProvider() override;
    // A consumer that goes stops, and lets go of the source. It keeps its choice, and looks it up when it comes back.
    void cleanUp();
    void lookUp();

    // Only read. One that runs goes on running through a change.
    Property<Kind> providerType;
    Property<QVariantMap> providerSettings;
    Ref<HYSource> videoSource() const { return videoSource_().lock(); } // observed by its name
    void updateProviderType(Kind type, const QVariantMap& settings = {});
    void selectVideoSourceWithIdentifier(const QString& identifier);
    // For the user's choices: what `change` chooses can be undone.
    void changeWithUndo(const std::function<void()>& change);
    // Set by an owner that undo may make anew, with another provider: registers a step that changes the present one.
    std::function<void(const std::function<void(HYVideoProvider&)>& takeBack)> registersUndo;
    Ref<Show> document() const { return document_.lock(); }
    bool usesVideoSource(const Ref<HYSource>& source) const;
    // Back to the program, if it uses that source. Can be undone.
    void unuseVideoSource(const Ref<HYSource>& source);

    void startVideoPovider();
    // The handler is called once: at once when the answer is known, else later on the main thread. The kind None
    // answers false without an error.
    void startVideoPoviderAndWaitForFrameWithCompletionHandler(std::function<void(bool, const Error&)> handler,
                                                               double timeout);
    void stopVideoProvider();
    bool isActivated() const { return isActivated_; }
    // Since the last picture came, or the start. 0 for a source that may stand still, and where none is wanted.
    double secondsWithoutPicture() const;

    bool hasVideo() const { return providerType() < Kind::None; }
    QSize videoSize() const;     // 0 x 0 without a picture
    MediaTime frameRate() const; // the duration of a frame; invalid when a source doesn't tell
    QString displayName() const;
    QString sourceName() const;
    QString videoProviderNameWithProgramName(const QString& programName) const;
    QString remoteControlURL() const;

    QVariantMap dictionaryRepresentation() const;
    void restoreWithDictionary(const QVariantMap& dictionary);
    static QString keyForVideoProviderType(Kind type);
    static Kind videoProviderTypeForKey(const QString& key);

    void didRenderFrame(HYProgramRenderingEngine& engine, const RenderedFrameRef& frame) override;
    void videoSourceDidReceiveFrame(HYSource& source, const VideoFrameRef& frame) override;

protected:
    void setup() override;

private:
    void connect();
    void disconnect();
    Ref<HYSource> storedSource() const;
    void startSource(const Ref<HYSource>& source, const Show& show);
    void cycleSource(double frameDuration);
    void provide(const VideoFrameRef& frame);
    void testForFrame(std::function<void(bool, const Error&)> handler, double deadline);

    const Weak<Show> document_;
    const Weak<HYVideoProviderDelegate> delegate_;
    Property<Weak<HYSource>> videoSource_{this, "videoSource"};
    std::atomic<bool> isActivated_ = false;
    std::atomic<bool> hasFrameSinceTick_ = false;
    std::atomic<double> lastPicture_ = 0; // by the host's clock
    // What the start has set up.
    Weak<HYProgramRenderingEngine> runningEngine_;
    Weak<HYSource> runningSource_;
    std::unique_ptr<HYPreciseTimer> mediaTimer_;
    Token sourcesToken_;
};

inline const QString HYVideoProviderTypeKey = QStringLiteral("HYVideoProviderType");
inline const QString HYVideoProviderSettingsKey = QStringLiteral("HYVideoProviderSettings");
inline const QString HYVideoProviderSettingSourceIdentifierKey = QStringLiteral("sourceIdentifier");
inline const QString HYVideoProviderSettingLayerIndexKey = QStringLiteral("layerIndex");
// Posted with the provider as sender after each choice, also of what it had.
inline const QString HYVideoProviderSettingsChangedNotification =
    QStringLiteral("HYVideoProviderSettingsChangedNotification");

} // namespace vela
