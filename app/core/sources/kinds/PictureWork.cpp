#include "app/core/sources/kinds/PictureWork.h"

#include "app/core/sources/kinds/ImageFile.h"
#include "platform/data/FileLooks.h"

namespace vela {

static const Queue& makeQueue(const char* name) {
    return *new Queue(QString::fromLatin1(name), Queue::Serial, Queue::Quality::Utility);
}

std::shared_ptr<PictureWork> PictureWork::begin(const QString& path, Block work) {
    static const Queue &near = makeQueue("Pictures"), &far = makeQueue("Pictures on other disks");
    if (!isFarFile(path)) return begin(near, std::move(work));
    const auto self = std::make_shared<PictureWork>();
    self->work_ = std::move(work);
    far.async([self, path] { // small ones first
        if (!self->hasBegun_ && ImageFile::isPhoto(ImageFile::sizeOf(path)))
            far.async([self] { self->run(); });
        else
            self->run();
    });
    return self;
}

std::shared_ptr<PictureWork> PictureWork::begin(const Queue& queue, Block work) {
    const auto self = std::make_shared<PictureWork>();
    self->work_ = std::move(work);
    queue.async([self] { self->run(); });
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
