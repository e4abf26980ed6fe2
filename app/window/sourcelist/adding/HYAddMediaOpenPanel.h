#pragma once

#include "app/base/files/HYFileReference.h"
#include "app/core/sources/repository/AddedSources.h"
#include "platform/ui/FilePanels.h"

namespace vela {

class Show;

// Asks for media files, and whether the show refers to them or gets copies.
class HYAddMediaOpenPanel {
public:
    // All types can be chosen; the panel begins where files of the main one lie.
    explicit HYAddMediaOpenPanel(const Show& document, const QString& mainType = {});

    // Returns at once; the handler gets no files when the user cancels.
    void begin(QWidget* window, std::function<void(const QList<QUrl>& files, HYFileReferenceMode mode)> chosen);

private:
    struct Choice { // outlives the panel's window, which changes it
        QList<QUrl> files;
        HYFileReferenceMode mode = HYFileReferenceModeCopiedIntoDocument;
    };
    QWidget* makeAccessoryView();

    OpenPanel panel_;
    const QUrl documentURL_; // where copies would go
    const std::shared_ptr<Choice> choice_ = std::make_shared<Choice>();
};

// Shows the panel, and adds a source for each file that is chosen, to that group or to the one of its category.
void addMediaSourcesInGroupWithIdentifier(const Ref<Show>& document, const QString& groupIdentifier, QWidget* window,
                                          const QString& mainType = {}, const AddedSourcesHandler& didAdd = {});

} // namespace vela
