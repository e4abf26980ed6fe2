#pragma once

#include "app/base/files/HYFileReference.h"
#include "platform/ui/FilePanels.h"

namespace vela {

class HYSource;
class Show;

// Asks for media files, and whether the show refers to them or gets copies. Shown once.
class HYAddMediaOpenPanel {
public:
    // All types can be chosen; the panel begins where files of the main one lie.
    explicit HYAddMediaOpenPanel(const Show& document, const QString& mainType = {});

    // False when it was cancelled.
    bool runModal(QWidget* window);
    QList<QUrl> URLs() const { return urls_; }
    HYFileReferenceMode selectedReferenceMode() const { return mode_; }

private:
    QWidget* makeAccessoryView();

    OpenPanel panel_;
    const QUrl documentURL_; // where copies would go
    QList<QUrl> urls_;
    HYFileReferenceMode mode_ = HYFileReferenceModeCopiedIntoDocument;
};

// Shows the panel and adds a source for each file, to that group or to the one of its category. Answers the new
// sources; nothing when the user cancels.
std::optional<QList<Ref<HYSource>>> addMediaSourcesInGroupWithIdentifier(const Ref<Show>& document,
                                                                         const QString& groupIdentifier,
                                                                         QWidget* window, const QString& mainType = {});

} // namespace vela
