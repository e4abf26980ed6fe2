#include "app/core/show/HYShowMetadata.h"

#include "app/core/show/Field.h"
#include "app/core/show/Show.h"
#include "app/core/undo/HYUndoManager.h"
#include "platform/data/Bundle.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

namespace {

const Fields& fields() {
    const auto action = [](const char* key, const char* text) {
        return Bundle::main().localizedString(QStringLiteral("UndoActionShowMetadata") + key, text);
    };
    static const Fields list{{.key = "title", .undoName = action("TitleChange", "Change Title")},
                             {.key = "artist", .undoName = action("ArtistChange", "Change Artist")},
                             {.key = "album", .undoName = action("ShowAlbumChange", "Change Show Name")},
                             {.key = "comments", .undoName = action("DescriptionChange", "Change Description")}};
    return list;
}

Ref<UndoManager> undoManagerOf(const Weak<Show>& weak) {
    const auto show = weak.lock();
    return show ? show->undoManager() : nullptr;
}

} // namespace

void HYShowMetadata::setup() {
    tokens_ = fields().registerUndo(*this, [this] { return undoManagerOf(show_); });
    const auto tell = [this] {
        NotificationCenter::shared().post(HYShowMetadataTitleDidChangeNotification, this,
                                          {{HYShowMetadataTitleKey, displayShowTitle()}});
    };
    tokens_.push_back(title.observe(this, [tell](const QString&) { tell(); }));
    if (const auto show = show_.lock())
        tokens_.push_back(NotificationCenter::shared().observe(this, HYDocumentDidChangeFileURLNotification, show.get(),
                                                               [this, tell](Notification&) {
                                                                   if (title().isEmpty()) tell();
                                                               }));
}

QVariantMap HYShowMetadata::dictionaryRepresentation() const {
    QVariantMap dictionary;
    fields().save(*this, dictionary);
    return dictionary;
}

void HYShowMetadata::fillWithDictionaryRepresentation(const QVariantMap& dictionary) {
    const auto undoManager = undoManagerOf(show_);
    if (undoManager) undoManager->beginUndoGrouping();
    for (const Field& field : fields())
        setValueForKey(field.key, stringValue(dictionary.value(field.key)).value_or(QString()));
    if (undoManager) undoManager->endUndoGrouping();
}

QString HYShowMetadata::displayShowTitle() const {
    if (!title().isEmpty()) return title();
    const auto show = show_.lock();
    return show ? show->displayName() : QStringLiteral("Untitled");
}

} // namespace vela
