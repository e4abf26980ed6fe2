#include "platform/composition/CompositionLog.h"
#include "platform/composition/PatchDescription.h"
#include "platform/composition/PatchRegistry.h"
#include "platform/composition/StoredPictures.h"
#include "platform/graphics/PictureFile.h"

#include <QScopeGuard>
#include <condition_variable>
#include <list>

namespace vela {

static const QString className = QStringLiteral("StoredPicture"), dataKey = QStringLiteral("data");

static void gather(QList<QByteArray>& files, const PatchDescription& patch) {
    for (const auto& node : patch.nodes)
        if (node) gather(files, *node);
    if (patch.className != className) return;
    const QVariant data = patch.settings.value(dataKey, patch.inputValues.value(dataKey));
    if (data.typeId() == QMetaType::QByteArray) files.append(data.toByteArray());
}

QList<QByteArray> storedPictures(const CompositionRef& composition) {
    QList<QByteArray> files;
    if (composition) gather(files, *composition->rootPatch());
    return files;
}

PixelBufferRef decodedPicture(const QByteArray& file) {
    struct Decoded {
        QByteArray file; // held, so that no other file gets its address
        bool isUnderWay = true, isBroken = false;
        std::weak_ptr<const PixelBuffer> picture = {};

        // Nobody else has the file any more, or it would have to be decoded anew.
        bool isOver() const { return !isUnderWay && (file.isDetached() || (!isBroken && picture.expired())); }
    };
    static auto& mutex = *new std::mutex;
    static auto& change = *new std::condition_variable;
    static auto& all = *new std::list<Decoded>;
    std::unique_lock lock(mutex);
    for (;;) {
        std::erase_if(all, std::mem_fn(&Decoded::isOver));
        const auto isSame = [&](const Decoded& each) { return each.file.constData() == file.constData(); };
        const auto known = std::ranges::find_if(all, isSame);
        if (known == all.end()) break;
        if (known->isUnderWay)
            change.wait(lock);
        else if (auto picture = known->picture.lock(); picture || known->isBroken)
            return picture;
    }
    Decoded& decoded = all.emplace_back(file);
    lock.unlock();
    const auto finish = qScopeGuard([&] { // also without memory
        lock.lock();
        decoded.isUnderWay = false;
        change.notify_all();
    });
    const PixelBufferRef picture = PixelBuffer::fromImage(strangersPicture(file));
    decoded.picture = picture; // both are looked at only when it is no longer under way
    decoded.isBroken = !picture;
    return picture;
}

namespace {

class StoredPicture : public Patch {
public:
    Output<Image> image{this, "image"};

    QStringList plugInKeys() const override { return {dataKey}; }
    void setSerializedValue(const QVariant& value, const QString&) override {
        image = portValue<Image>(value).value_or(Image());
        if (!image()) logComposition(QStringLiteral("Patch %1: its picture can't be read").arg(name()));
    }
    bool execute(const Execution&) override { return true; }
};

const bool registered =
    PatchRegistry::add<StoredPicture>({className, "Picture",
                                       "A picture that the composition brings along. \"data\" holds the bytes of an "
                                       "image file; {\"file\": \"logo.png\"} takes "
                                       "them from a file beside the JSON.",
                                       R"("sign": {"class": "StoredPicture", "data": {"file": "sign.png"}})"});

} // namespace
} // namespace vela
