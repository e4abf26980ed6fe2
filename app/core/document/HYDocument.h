#pragma once

#include "app/core/document/StoredShow.h"
#include "app/core/show/Show.h"
#include "platform/ui/Actions.h"

namespace vela {

class DriftLog;
class ShowChanges;
class ShowClosing;
class ShowCommands;
class ShowPackage;
class ShowQuestions;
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
    using Answer = std::function<void(bool)>;
    // For the user, who is asked for a place if need be and told of a failure. Everything goes on meanwhile; `then`
    // hears whether it was saved.
    void saveDocument(SaveOperation operation = Save, Answer then = {});
    void saveAsTemplate(const QUrl& url, const QString& description, std::function<void(const Result<void>&)> then);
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
    // Whether `canCloseDocument` would ask anything.
    bool hasToAskBeforeClosing() const;
    // Asks the user what has to be asked, and saves if that is the answer. `then` hears whether the show may close.
    void canCloseDocument(Answer then, bool isQuitting = false);
    // Closes it unless the user wants it to stay; `then` hears which.
    void requestClose(Answer then = {});
    void askWhetherToGoOffAir(Answer then);
    // Also whether it may go off air, if need be. What is being saved comes to its end before.
    void askWhetherToRevert(Answer then);
    // Without a question.
    void close();
    // Takes the show down for good. A second call does nothing.
    void cleanup();
    bool isClosed() const { return isCleanedUp_; }

    // ---- For whoever saves it
    const StoredShow& stored() const { return stored_; }
    ShowSaver& saver() const { return *saver_; }
    ShowRecovery& recovery() { return *recovery_; }
    ShowChanges& changes() { return *changes_; }
    ShowQuestions& questions() { return *questions_; }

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
    void updateUseOfSettings();
    QStringList namesOfLiveOutputs() const;
    void revertDocumentToSaved();
    void chooseWhereToSave(SaveOperation operation, std::function<void(const QUrl& url)> chosen);
    void tellOfSaving(const QUrl& url, SaveOperation operation, const Result<void>& saved, const Answer& then);

    StoredShow stored_;
    Ref<ShowCommands> commands_;
    std::unique_ptr<ShowQuestions> questions_;
    std::unique_ptr<ShowSaver> saver_;
    std::unique_ptr<ShowRecovery> recovery_;
    std::unique_ptr<ShowChanges> changes_;
    std::unique_ptr<ShowClosing> closing_;
    std::unique_ptr<DriftLog> driftLog_;
    std::vector<Token> observations_;
    Token activity_;
    bool isActive_ = false, isRecovered_ = false, isCleanedUp_ = false;
};

} // namespace vela
