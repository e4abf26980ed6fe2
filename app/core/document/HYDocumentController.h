#pragma once

#include "app/core/document/HYDocument.h"

#include <QUrl>
#include <map>

namespace vela {

struct OpenableDocument;

// The shows that are open, how they come to be, and which were open last. Shows are read in the background, and run
// from the moment in which they are in the list. Main thread, unless it says otherwise.
class HYDocumentController : public Object {
    ListProperty<Ref<HYDocument>> documents_{this, "documents"};

public:
    // Called once, on the main thread. With neither document nor error when the user has decided against it or
    // cancelled.
    using Completion = std::function<void(const Ref<HYDocument>& document, bool wasAlreadyOpen, const Error& error)>;
    // The completion for what the user has asked for: it tells of a failure.
    static void presentFailure(const Ref<HYDocument>& document, bool wasAlreadyOpen, const Error& error);

    static HYDocumentController& sharedDocumentController();

    // In the order in which they came. May be read from any thread.
    const ListProperty<Ref<HYDocument>>& documents = documents_;
    // The one in whose window the user works, else the latest. Null without any.
    Ref<HYDocument> currentDocument() const;
    Ref<HYDocument> documentForURL(const QUrl& url) const;
    // No show is being opened, and no output of any runs or starts.
    bool isOffAir() const;
    // Any show or output runs.
    bool isOnAir() const;
    void addDocument(const Ref<HYDocument>& document);
    void removeDocument(const Ref<HYDocument>& document);

    // While this window is visible, the progress of what is being read is a sheet on it.
    QPointer<QWidget> progressWindow;

    // In the default format.
    void newBlankDocument(Completion completion = presentFailure);
    // `prepare` may change the show before it runs: in the background, and without undo.
    void newDocumentWithTemplateURL(const QUrl& url, std::function<void(HYDocument&)> prepare, Completion completion);
    // From any thread.
    void openDocumentWithContentsOfURL(const QUrl& url, bool display = true, Completion completion = presentFailure);
    // At a launch: asks about each show that was changed and not saved when the program ended without a question. Shows
    // that the launch opens come first, and run whether or not somebody is there to answer.
    void offerRecoveryCopies();
    // Reads the show's file into a new document, which takes its place. When that fails, the show runs on untouched.
    // The user has agreed to that, and is asked anew if more would be lost by the time that all is read.
    void revertDocument(const Ref<HYDocument>& document, Completion completion);

    // Asks about each show that is edited or on air, one after the other; `then` hears whether the user wants to go.
    void reviewUnsavedDocuments(HYDocument::Answer then);
    // For an end without a question: what is not saved is kept for the next launch.
    void keepChanges();
    // For quitting: no output runs or starts any more, and it waits until all that they wrote is closed, also for
    // shows that were closed a moment ago.
    void stopAllOutputs();
    // Without a question. Waits for those that are being read, but not for long when the user has cancelled that.
    void closeAllDocuments();

    // The latest first.
    QList<QUrl> recentDocumentURLs() const;
    void noteNewRecentDocumentURL(const QUrl& url);
    void clearRecentDocuments();

private:
    using Read = std::function<Result<Ref<HYDocument>>()>;
    struct Load;
    // Shows the progress of what the user waits for and may cancel, and answers its number.
    int beginLoad(const QString& title, const QString& text, Completion completion);
    // Null when the user has cancelled it.
    std::shared_ptr<Load> endLoad(int number);
    // Shows the progress while `read` runs in the background; `adopt` gets a document before anybody else does.
    void load(const QString& title, Read read, std::function<void(const Ref<HYDocument>&)> adopt, Completion completion,
              const QString& text = QStringLiteral("Opening document…"));
    void cancelLoading();
    void run(const Ref<HYDocument>& document, bool display);
    // The given ones were asked about, and the user lets go of what is still unsaved or on air in them.
    void review(const QList<Ref<HYDocument>>& settled, const HYDocument::Answer& then);
    // Shows the progress when the disk needs time for that. `then` also hears whether the user has gone on in another
    // window meanwhile.
    using TakeFormat = std::function<void(const Result<QVariantMap>& format, bool leavesKeyboard)>;
    void readFormat(const QUrl& url, const Completion& completion, const TakeFormat& then);
    void open(const OpenableDocument& checked, bool display, Completion completion, bool leavesKeyboard);
    // Asks about these copies, one after the other.
    void offer(QList<RecoveryCopy> copies, QList<RecoveryCopy> wanted = {});
    void openRecoveryCopy(const RecoveryCopy& copy);
    // The show closes when the one that is read is there, and runs on untouched when that fails. `ask` is for what has
    // begun, or was changed by hand, since the user has agreed to that.
    using Ask = std::function<void(HYDocument& document, HYDocument::Answer then)>;
    void replace(const Ref<HYDocument>& document, Ask ask, Read read, Completion completion);
    // The completion also serves those who ask for the same package while it is read.
    void loadOnce(const QUrl& url, Read read, std::function<void(const Ref<HYDocument>&)> adopt, Completion completion);
    void setRecentDocuments(const QStringList& paths);

    std::map<int, std::shared_ptr<Load>> loads_;    // those for which the user waits, by number
    int lastLoad_ = 0, readers_ = 0;                // who was cancelled still reads
    QHash<QString, QList<Completion>> alsoWaiting_; // by the path of a package that is being read
};

// Posted with the controller as sender.
inline const QString HYDocumentControllerRecentDocumentsDidChangeNotification =
    QStringLiteral("HYDocumentControllerRecentDocumentsDidChangeNotification");

} // namespace vela
