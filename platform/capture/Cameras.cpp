#include "platform/capture/Cameras.h"

#include "platform/capture/SharedBackEnd.h"
#include "platform/capture/v4l2/V4L2Cameras.h"

namespace vela {

std::shared_ptr<Cameras> Cameras::shared() {
    return SharedBackEnd<Cameras>::get([] { return std::make_shared<V4L2Cameras>(); });
}

void Cameras::setShared(std::shared_ptr<Cameras> cameras) {
    SharedBackEnd<Cameras>::set(std::move(cameras));
}

QList<Ref<Camera>> Cameras::cameras() const {
    std::lock_guard lock(mutex_);
    return cameras_;
}

QStringList Cameras::silentCameras() const {
    std::lock_guard lock(mutex_);
    return silentCameras_;
}

void Cameras::setSilentCameras(const QStringList& identifiers) {
    std::lock_guard lock(mutex_);
    silentCameras_ = identifiers;
}

Token Cameras::observe(Handler connected, Handler disconnected) {
    std::lock_guard lock(mutex_);
    const int number = ++lastObserver_;
    observers_[number] = {connected, std::move(disconnected)};
    for (const auto& camera : cameras()) connected(camera);
    return Token([weak = weak_from_this(), number] {
        const auto self = weak.lock();
        if (!self) return;
        std::lock_guard lock(self->mutex_);
        self->observers_.erase(number);
    });
}

void Cameras::add(const Ref<Camera>& camera) {
    std::lock_guard lock(mutex_);
    cameras_.append(camera);
    tell(&Observer::connected, camera);
}

void Cameras::remove(const Ref<Camera>& camera) {
    camera->connected = false;
    std::lock_guard lock(mutex_);
    if (cameras_.removeOne(camera)) tell(&Observer::disconnected, camera);
}

void Cameras::tell(Handler Observer::*handler, const Ref<Camera>& camera) {
    for (const auto observers = observers_; auto& [number, observer] : observers)
        if (observers_.contains(number)) (observer.*handler)(camera);
}

} // namespace vela
