#pragma once

#include "app/core/document/StoredShow.h"
#include "app/core/show/Show.h"
#include "platform/ui/Actions.h"

namespace vela {

class DriftLog;
class ShowChanges;
class ShowPackage;
class ShowCommands;
class ShowRecovery;
class ShowSaver;
struct RecoveryCopy;

// A whole show: it makes all that belongs to one, keeps it in step with the settings, saves it and takes it down. It is
// made and read on any thread, which waits until the templates are loaded; from then on it belongs to the main one. It
// needs no window. Its windows name it as their next responder: it answers the actions that save, revert and close.
class HYDocument : public Show, public Responder {
public:
    HYDocument();
    ~HYDocument() override;
    // Neither looks at the format's version: that is for the document controller. A show from a template is untitled.
    static Result<Ref<HYDocument>> withContentsOfURL(const QUrl& url);
    static Result<Ref<HYDocument>> withContentsOfTemplateURL(const QUrl& url);
    // As it was before the program ended without a question.
    static Result<Ref<HYDocument>> withRecoveryCopy(const RecoveryCopy& copy);

    // Starts the engines, and follows the settings from now on. Once.
    void activate();
    void showWindows();
    void startRenderingEngine();
    // Gives up waiting for them after five seconds.
    void stopRenderingEngine();

    const Ref<ShowCommands>& commands() const { return commands_; }
    Responder* nextResponder() const override; // the commands
    void startShow() override;
    void stopShow() override;

    // ---- Saving. A failure, or the end of the process, leaves what was at the URL as it was.
    enum SaveOperation {
        Save = 0,
        SaveAs = 1, // a show that had a file gets a new identifier
        SaveTo = 2  // a copy with an identifier of its own; the show stays as it is
    };
    // Saving that returns when it is done. The show and remote control go on meanwhile, but the user has to wait. When
    // its disk has stopped to answer, the user may leave the rest to the background: then it fails with ECANCELED.
    Result<void> saveToURL(const QUrl& url, SaveOperation operation);
    Result<void> saveAsTemplateToDestinationURL(const QUrl& url, const QString& description);
    // For the user, who is asked for a place if need be and told of a failure. False when nothing was saved.
    bool saveDocument(SaveOperation operation = Save);
    // Lets the user choose a place if need be, and saves while everything goes on.
    void beginSaving(SaveOperation operation = Save);
    // Between 0 and 1 while a save takes its time.
    static constexpr double NotSaving = -1;
    Property<double> savingProgress{this, "savingProgress", NotSaving};
    // Gathers the show to find out; the undo's `isEdited` tells without that.
    bool hasUnsavedChanges() const;
    // True also while the show is on air.
    bool isDocumentEdited() const;

    // ---- Closing
    // False while the show or any of its outputs runs.
    bool documentCanClose() const;
    // In kiosk mode, for a show that wants it.
    bool ignoresChanges() const;
    // Forgets that there are changes if it ignores them, and tells which.
    bool clearDocumentChangesIfAllowed();
    // Asks the user what has to be asked, and saves if that is the answer. False when the show is to stay.
    bool canCloseDocument();
    // Closes it unless the user wants it to stay, and tells which.
    bool requestClose();
    // Without a question.
    void close();
    // Takes the show down for good. A second call does nothing.
    void cleanup();
    bool isClosed() const { return isCleanedUp_; }

    // ---- For whoever saves it
    const StoredShow& stored() const { return stored_; }
    const ShowSaver& saver() const { return *saver_; }
    ShowRecovery& recovery() { return *recovery_; }
    ShowChanges& changes() { return *changes_; }

protected:
    void setup() override;

private:
    static Result<Ref<HYDocument>> open(const QUrl& url, bool isTemplate);
    Result<Ref<HYDocument>> read(const ShowPackage& package);
    void makeRepositories();
    void addActions();
    void followSetting(const QString& key, void (HYDocument::*update)());
    void updateVideoSize();
    void updateFrameRate();
    void updateAudioSampleRate();
    bool mayGoOffAir();
    QStringList namesOfLiveOutputs() const;
    void revertDocumentToSaved();
    QUrl chooseWhereToSave(SaveOperation operation);
    bool tellOfSaving(const QUrl& url, SaveOperation operation, const Result<void>& saved);
    // Serves all events but the user's, who sees how far the save is. False when its disk has stopped to answer, and
    // the user would rather work on.
    bool waitWhileSaving(const std::function<bool()>& isDone);
    bool mayWaitForDisk();

    StoredShow stored_;
    Ref<ShowCommands> commands_;
    std::unique_ptr<ShowSaver> saver_;
    std::unique_ptr<ShowRecovery> recovery_;
    std::unique_ptr<ShowChanges> changes_;
    std::unique_ptr<DriftLog> driftLog_;
    std::vector<Token> observations_;
    Token activity_;
    bool isActive_ = false, isRecovered_ = false, isCleanedUp_ = false;
};

} // namespace vela
