#pragma once

#include "platform/frames/MediaTime.h"
#include "platform/object/Object.h"

#include <QSize>

namespace vela {

class HYAudioGraph;
class HYSource;
class HYUndoManager;
class Show;

// What outputs see of their show. Without a show sizes and times are zero, texts and objects null. Any thread.
class HYOutputDestinationContext : public Object {
public:
    explicit HYOutputDestinationContext(const Ref<Show>& document) : document_(document) {}
    void cleanup() { sizeToken_.reset(); }

    Ref<Show> document() const { return document_.lock(); }
    QString name() const;
    QString showTitle() const; // the show's name when it has no title
    QString showAlbum() const;
    QSize videoSize() const;
    MediaTime frameRate() const; // the duration of a frame
    Ref<HYAudioGraph> audioEngine() const;
    // Null also while the show registers no undo.
    Ref<HYUndoManager> undoManager() const;
    Ref<HYSource> sourceForIdentifier(const QString& identifier) const;

protected:
    void setup() override;

private:
    const Weak<Show> document_;
    Token sizeToken_;
};

// Whoever has a context. Settings that lie below an output's own take theirs from it.
class HYOutputDestinationContextProvider {
public:
    virtual ~HYOutputDestinationContextProvider() = default;
    virtual Ref<HYOutputDestinationContext> context() const = 0;
};

// Posted with the context as sender and the show's new size, a QSize, under "videoSize".
inline const QString HYOutputDestinationContextDidChangeNotification =
    QStringLiteral("HYOutputDestinationContextDidChangeNotification");

} // namespace vela
