#pragma once

#include <QList>
#include <QUrl>

namespace vela {

class Show;

// Tells whether copies of files would take much room.
class HYAddMediaLargeFiles {
public:
    // More than a gigabyte in all, without the files whose copies would share their blocks.
    static bool isCopyProblematicForFiles(const QList<QUrl>& files, const QUrl& target);
    // Something on the volume to which the show's copies go.
    static QUrl destinationOfCopies(const Show& show);
};

} // namespace vela
