#pragma once

#include "app/core/document/ShowContents.h"
#include "platform/threads/Queue.h"

#include <QVariantMap>

namespace vela {

class HYDocument;

// The way to the first difference between two shows as they are stored, such as "/layers/0/name"; null without one.
// What changes without a hand does not count, nor does how the show is looked at, but for the multiview.
QString differenceOfShows(const QVariant& one, const QVariant& other);

// Tells whether a show differs from what is stored of it. That is found out by gathering what a save would write, so
// whoever changes a show counts nothing. The answer also goes to `isEdited` of the show's undo, some seconds late at
// most. Main thread.
class ShowChanges {
public:
    explicit ShowChanges(HYDocument& document) : document_(document) {}

    // What was gathered for a save, or now. None: the show counts as edited until it is saved.
    void setStored(std::optional<QVariantMap> propertyList);
    ShowContents contents() const;
    QVariantMap gather() const;
    // Gathers and compares, unless somebody has just gathered all.
    bool areThere(const ShowContents* gathered = nullptr);
    // From now on the arrangement of the multiview counts, too: its window brings what is stored of that up to date.
    void windowsWereShown();

private:
    QString differenceFrom(const QVariantMap& now);
    void lookAgainAfter(Seconds duration);

    HYDocument& document_;
    std::optional<QVariantMap> stored_, storedArrangement_;
    Timer nextLook_;
};

} // namespace vela
