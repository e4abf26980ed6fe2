#pragma once

#include "app/core/document/HYDocument.h"

#include <QUrl>
#include <map>

namespace vela {

struct OpenableDocument;

// The shows that are open, and how they come to be. Shows are read in the background, and run from the moment in which
// they are in the list. Main thread, unless it says otherwise.
class HYDocumentController : public Object {
    ListProperty<Ref<HYDocument>> documents_{this, "documents"};

public:
    // Called once, on the main thread. With neither document nor error when the user has decided against it or
    // cancelled.
    using Completion = std::function<void(const Ref<HYDocument>& document, bool wasAlreadyOpen, const Error& error)>;
    // The completion for what the user has asked for: it tells of a failure. Answers what is shown.
    static QWidget* presentFailure(const Ref<HYDocument>& document, bool wasAlreadyOpen, const Error& error);

    static HYDocumentController& sharedDocumentController();

    // In the order in which they came. May be read from any thread.
    const ListProperty<Ref<HYDocument>>& documents = documents_;
    // The one in whose window the user works, else the latest. Null without any.
    Ref<HYDocument> currentDocument() const;
    Ref<HYDocument> documentForURL(const QUrl& url) const;
    // The show's name, with its place while another open one is called the same.
    QString titleOf(const Show& show) const;
    // Also while the user is asked about the format of one.
    bool isOpening() const;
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
    // Called away from the main thread.
    using Read = std::function<Result<Ref<HYDocument>>()>;
    // For a show that is read from elsewhere than where it was stored; `url` is empty for one that never was.
    void openDocument(const QUrl& url, Read read, Completion completion);
    // Reads the show's file into a new document, which takes its place. When that fails, the show runs on untouched.
    void revertDocument(const Ref<HYDocument>& document, Completion completion);
    // The same with any other document. The user has agreed to that; `ask` is for what has begun, or was changed by
    // hand, by the time that all is read.
    using Ask = std::function<void(HYDocument& document, HYDocument::Answer then)>;
    void replaceDocument(const Ref<HYDocument>& document, Ask ask, Read read, Completion completion);
    // Waits for shows that are being read, but not for long when the user has cancelled that.
    void finishOpening();

private:
    struct Load;
    // Shows the progress of what the user waits for and may cancel, and answers its number.
    int beginLoad(const QString& title, const QString& text, Completion completion);
    // Null when the user has cancelled it.
    std::shared_ptr<Load> endLoad(int number);
    // Shows the progress while `read` runs in the background; `adopt` gets a document before anybody else does.
    void load(const QString& title, Read read, std::function<void(const Ref<HYDocument>&)> adopt, Completion completion,
              const QString& text = QStringLiteral("Opening document…"));
    // Of the one that was begun last, with a "Cancel" for that alone: on this window, or by itself.
    void showProgress(QWidget* window);
    void cancelLoad(int number);
    void run(const Ref<HYDocument>& document, bool display);
    // Shows the progress when the disk needs time for that. `then` also hears whether the user has gone on in another
    // window meanwhile.
    using TakeFormat = std::function<void(const Result<QVariantMap>& format, bool leavesKeyboard)>;
    void readFormat(const QUrl& url, const Completion& completion, const TakeFormat& then);
    void open(const OpenableDocument& checked, bool display, Completion completion, bool leavesKeyboard);
    // The completion also serves those who ask for the same package while it is read.
    void loadOnce(const QUrl& url, Read read, std::function<void(const Ref<HYDocument>&)> adopt, Completion completion);

    std::map<int, std::shared_ptr<Load>> loads_;    // those for which the user waits, by number
    int lastLoad_ = 0, readers_ = 0;                // who was cancelled still reads
    QHash<QString, QList<Completion>> alsoWaiting_; // by the path of a package that is being read
};

} // namespace vela
