#pragma once

#include "platform/media/DiskSync.h"
#include "platform/object/Result.h"

#include <map>

class QFile;

namespace vela {

// Makes a movie that is written in fragments ready to become a plain one, which every program opens and searches at
// once. It notes each fragment while the system still has it in memory, so that the end of a long recording needs
// nothing from the disk. Use it from one thread at a time.
class MovieIndex {
public:
    explicit MovieIndex(QFile& file); // its place for writing is left alone
    ~MovieIndex();

    // Says that a track, by its number from 1 on, is linear PCM. Readers expect each frame of that to be a sample.
    void setBytesPerFrame(quint32 track, quint32 bytes);
    // Notes the fragments up to `end`, where one of them ends. What fails is tried again with the next call.
    Result<void> follow(qint64 end);
    // Adds one index of all samples: in the room that was left for it as a "free" box, so that the movie plays while it
    // is still loading, or at the end when it doesn't fit. The samples stay where they are. The patch puts it in force
    // and hides those of the fragments. Write the patch once the index is on the disk: whenever the program ends, the
    // power fails or the disk is full, the file is whole, in fragments or as a plain movie.
    Result<FilePatch> append();

    struct Samples;

private:
    QFile& file_;
    std::unique_ptr<std::map<quint32, Samples>> tracks_;
    QByteArray head_;
    qint64 headOffset_ = 0, followed_ = 0, roomOffset_ = 0, room_ = 0;
};

} // namespace vela
