#include "app/core/document/ShowRecovery.h"

#include "app/base/files/HYFileRepository.h"
#include "app/core/document/HYDocument.h"
#include "app/core/document/ShowGatherer.h"
#include "app/core/document/ShowSaver.h"
#include "platform/data/Files.h"
#include "platform/threads/Log.h"
#include "platform/threads/ThreadChecks.h"

namespace vela {

namespace {

constexpr Seconds BetweenCopies(30);

} // namespace

struct ShowRecovery::State {
    QString folder; // empty without a copy
    std::optional<WorkingFolderClaim> claim;
    QVariantMap written;

    Result<void> write(HYFileRepository& files, const RecoveryCopy& described, const ShowContents& contents) {
        if (folder.isEmpty()) {
            const auto made = RecoveryCopy::makeFolder();
            if (!made) return made.error();
            folder = *made;
            claim.emplace(folder);
        }
        if (written == contents.propertyList) return {};
        RecoveryCopy copy = described;
        copy.folder = folder;
        copy.package = ShowPackage(folder + "/Show." + ShowPackage::Extension);
        files.keepCopiesFor(folder);
        const auto stored = copy.write(contents);
        if (stored) written = contents.propertyList;
        return stored;
    }
    void remove() {
        if (!folder.isEmpty()) (void)removeItem(folder);
        folder.clear();
        claim.reset();
        written.clear();
    }
};

ShowRecovery::ShowRecovery(HYDocument& document) : document_(document), state_(std::make_shared<State>()) {}

void ShowRecovery::takeOver(const RecoveryCopy& copy) {
    state_->folder = copy.folder;
    state_->claim.emplace(copy.folder);
    isKept_ = true;
}

void ShowRecovery::begin() {
    isKept_ = false;
    timer_ = Timer(Queue::main(), BetweenCopies, [this] { update(); });
}

void ShowRecovery::update() {
    requireMainThread();
    if (document_.isClosed()) return;
    // What is being saved is not safe before the save has ended.
    const bool hasChanges = document_.hasUnsavedChanges() || document_.saver().isSaving();
    if (!hasChanges || document_.ignoresChanges()) return queue_.async([state = state_] { state->remove(); });
    const RecoveryCopy copy{.package = ShowPackage(document_.fileURL().toLocalFile()),
                            .document = document_.fileURL(),
                            .fingerprint = document_.saver().fingerprint()};
    auto contents = ShowGatherer(document_, document_.stored(), copy.package).gatherShow(document_.uniqueIdentifier());
    queue_.async([state = state_, files = document_.fileRepository, copy, contents = std::move(contents)] {
        if (const auto written = state->write(*files, copy, contents); !written)
            velaLog(LogSaving, 1, "No recovery copy: " + written.error().localizedDescription());
    });
}

bool ShowRecovery::keep() {
    update();
    queue_.sync([] {});
    return isKept_ = !state_->folder.isEmpty();
}

bool ShowRecovery::end() {
    timer_ = {};
    queue_.sync([this] {
        if (!isKept_) state_->remove();
    });
    return isKept_;
}

} // namespace vela
