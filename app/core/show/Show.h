#pragma once

#include "app/core/interfaces/RenderedSource.h"
#include "platform/object/Property.h"

#include <QUrl>

namespace vela {

class DocumentUndo;
class HYAudioGraph;
class HYFileRepository;
class HYLayerSetManager;
class HYOutputDestinationManager;
class HYPreviewRenderingEngine;
class HYProgramRenderingEngine;
class HYShowController;
class HYSourceRepository;
class HYUndoManager;
class LayerStack;
class MediaTime;
class ShowAttachment;

// One open show, for all that belongs to it: they hold it weakly and reach each other through it.
//
// `make<Show>()` is a bare show with undo, settings and clock. Its owner sets the other members once, before another
// thread sees the show; they stay until it is freed, so any thread may read them. In a test, those not set are null.
class Show : public Object {
public:
    Show();
    ~Show() override;

    // A random number below 0x7FFFFFFF, as each show begins with.
    static int newUniqueIdentifier();

    Property<int> uniqueIdentifier{this, "uniqueIdentifier", newUniqueIdentifier()};
    QString identifier() const { return QString::number(uniqueIdentifier()); }
    Property<HYSourceOfCreation> creator{this, "creator", HYSourceOfCreation::Restored};
    // Empty until it was saved. Another one posts HYDocumentDidChangeFileURLNotification.
    Property<QUrl> fileURL{this, "fileURL"};
    // The package's name without its extension; "Untitled" without one.
    Computed<QString> displayName{this, "displayName", {"fileURL"}, [this] { return nameOfFile(); }};
    // Seconds since the program began to be rendered. The program engine writes it for every frame.
    Property<double> masterRenderTime{this, "masterRenderTime", 0.0};
    Property<QVariantMap> remoteDataStore{this, "remoteDataStore"};
    Property<bool> documentIsOpening{this, "documentIsOpening", false};
    Property<bool> documentIsClosing{this, "documentIsClosing", false};

    // As the show's settings have them. The rate is the duration of a frame.
    QSize videoSize() const;
    MediaTime frameRate() const;
    int roundedFPS() const;
    // None while registering is switched off: ask each time.
    Ref<HYUndoManager> undoManager() const;

    const Ref<DocumentUndo> undo;
    Ref<HYShowController> showController;
    Ref<HYAudioGraph> audioMixer;
    Ref<HYFileRepository> fileRepository;
    Ref<HYSourceRepository> sourceRepository;
    Ref<LayerStack> layers;
    Ref<HYProgramRenderingEngine> programRenderingEngine;
    Ref<HYPreviewRenderingEngine> previewRenderingEngine;
    Ref<HYOutputDestinationManager> outputDestinationManager;
    Ref<HYLayerSetManager> layerSetManager;

    // Main thread. Starting during the countdown goes live at once, stopping during the post-roll ends at once.
    virtual void startShow();
    virtual void stopShow();

    // Makes one attachment of each kind that was added. Once, when the members are set.
    void makeAttachments();
    const QList<Ref<ShowAttachment>>& attachments() const { return attachments_; }
    // Null when there is none of that kind.
    template <typename T> Ref<T> attachment() const {
        for (const auto& each : attachments_)
            if (auto found = std::dynamic_pointer_cast<T>(each)) return found;
        return nullptr;
    }

protected:
    void setup() override;

private:
    QString nameOfFile() const;

    QList<Ref<ShowAttachment>> attachments_;
    Token fileToken_;
};

// Posted with the show as sender. The first three carry the new value: a QSize, a MediaTime, a double in Hz.
inline const QString HYDocumentVideoSizeDidChangeNotification =
    QStringLiteral("HYDocumentVideoSizeDidChangeNotification");
inline const QString HYDocumentVideoSizeKey = QStringLiteral("HYDocumentVideoSizeKey");
inline const QString HYDocumentFrameRateDidChangeNotification =
    QStringLiteral("HYDocumentFrameRateDidChangeNotification");
inline const QString HYDocumentFrameRateKey = QStringLiteral("HYDocumentFrameRateKey");
inline const QString HYDocumentSampleRateDidChangeNotification =
    QStringLiteral("HYDocumentSampleRateDidChangeNotification");
inline const QString HYDocumentSampleRateKey = QStringLiteral("HYDocumentSampleRateKey");
inline const QString HYDocumentDidFinishLoadingNotification = QStringLiteral("HYDocumentDidFinishLoadingNotification");
inline const QString HYDocumentWillCloseNotification = QStringLiteral("HYDocumentWillCloseNotification");
inline const QString HYDocumentDidChangeFileURLNotification = QStringLiteral("HYDocumentDidChangeFileURLNotificaiton");

} // namespace vela
