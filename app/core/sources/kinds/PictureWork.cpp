#include "app/core/sources/kinds/PictureWork.h"

#include "app/core/sources/kinds/ImageFile.h"
#include "platform/data/FileLooks.h"

namespace vela {

static const Queue& makeQueue(const char* name) {
    return *new Queue(QString::fromLatin1(name), Queue::Serial, Queue::Quality::Utility);
}

std::shared_ptr<PictureWork> PictureWork::begin(const QString& path, Block work) {
    static const Queue &near = makeQueue("Pictures"), &far = makeQueue("Pictures on other disks");
    const auto self = std::make_shared<PictureWork>();
    self->work_ = std::move(work);
    const auto run = [self] { self->run(); };
    if (!isFarFile(path)) {
        near.async(run);
        return self;
    }
    far.async([self, path, run] { // small ones first
        if (!self->hasBegun_ && ImageFile::isPhoto(ImageFile::sizeOf(path)))
            far.async(run);
        else
            run();
    });
    return self;
}

void PictureWork::hurry() {
    if (isHurried_.exchange(true) || hasBegun_) return;
    Queue::global(Queue::Quality::UserInitiated).async([self = shared_from_this()] { self->run(); });
}

void PictureWork::run() {
    if (!hasBegun_.exchange(true)) std::exchange(work_, {})();
}

} // namespace vela
