#pragma once

#include "app/core/document/ShowPackage.h"
#include "app/core/document/StoredShow.h"

#include <ctime>

namespace vela {

class Show;

// Fills a new show from a package, on any thread and without undo. It tells the shared progress window how far it is.
// What can't be made is left to its owner, who keeps it for the next save, and is told as one of
// the show's troubles.
class ShowReader {
public:
    ShowReader(Show& show, ShowPackage package) : show_(show), package_(std::move(package)) {}
    // After a failure the show is of no use.
    Result<StoredShow> read();

private:
    Result<void> readDocument();
    void readSettings();
    Result<void> readMedia();
    void keepUnreadable(const ShowPackage::Compositions& kind);
    void readSourcesAndLayers();
    void readOutputs();
    void restoreSelection();
    QStringList unmade() const;
    void tellUnmade() const;
    void finish();
    QVariantList list(const QString& key) const;
    void mark(const QString& stage);

    Show& show_;
    const ShowPackage package_;
    StoredShow stored_;
    std::clock_t start_ = std::clock(), lastMark_ = start_;
};

} // namespace vela
