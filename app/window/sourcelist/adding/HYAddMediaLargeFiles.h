#pragma once

#include <QList>
#include <QUrl>
#include <functional>

namespace vela {

class Show;

// Tells whether copies of files would take much room.
class HYAddMediaLargeFiles {
public:
    // More than a gigabyte in all, without the files whose copies would share their blocks. While their disk is silent
    // it answers no; `late` then hears on the main queue what is true.
    static bool isCopyProblematicForFiles(const QList<QUrl>& files, const QUrl& target,
                                          const std::function<void(bool)>& late = {});
    // Something on the volume to which the show's copies go.
    static QUrl destinationOfCopies(const Show& show);
};

} // namespace vela
