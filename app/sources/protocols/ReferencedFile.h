#pragma once

#include <QUrl>

namespace vela {

// What the renderers of compositions know of a media file of the document. From any thread.
class ReferencedFile {
public:
    virtual ~ReferencedFile() = default;
    virtual QUrl fileURL() const = 0; // where the file can be opened now
};

} // namespace vela
