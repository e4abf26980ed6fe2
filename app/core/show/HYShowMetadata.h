#pragma once

#include "libs/mediawriters/NMMOMetadata.h"

namespace vela {

class Show;

// What a show says about itself: title, artist, album and comments. A title is there only if somebody has given it one.
// Changed on the main thread, with undo.
class HYShowMetadata : public NMMOMetadata {
public:
    explicit HYShowMetadata(const Ref<Show>& show) : show_(show) {}

    QVariantMap dictionaryRepresentation() const;
    // One undo step. What is missing, or no text, is cleared.
    void fillWithDictionaryRepresentation(const QVariantMap& dictionary);
    // The title or, without one, the show's name.
    QString displayShowTitle() const;

protected:
    void setup() override;

private:
    const Weak<Show> show_;
    std::vector<Token> tokens_;
};

// Posted with the metadata as sender and the title that is shown now.
inline const QString HYShowMetadataTitleDidChangeNotification =
    QStringLiteral("HYShowMetadataTitleDidChangeNotification");
inline const QString HYShowMetadataTitleKey = QStringLiteral("HYShowMetadataTitleKey");

} // namespace vela
