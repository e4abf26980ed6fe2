#include "platform/composition/PatchRegistry.h"

#include <QImage>
#include <mutex>

namespace vela {
namespace {

// All copies of a patch are given the same bytes. The first decodes them, and the others share its picture.
PixelBufferRef decodedOnce(const QByteArray& file) {
    struct Decoded {
        QByteArray file; // held, so that no other file gets its address
        std::weak_ptr<const PixelBuffer> picture;
    };
    static std::mutex mutex;
    static std::vector<Decoded> all;
    std::unique_lock lock(mutex);
    std::erase_if(all, [](const Decoded& each) { return each.picture.expired(); });
    for (const Decoded& each : all)
        if (each.file.constData() == file.constData())
            if (auto picture = each.picture.lock()) return picture;
    lock.unlock();
    const PixelBufferRef picture = PixelBuffer::fromImage(QImage::fromData(file));
    lock.lock();
    if (picture) all.push_back({file, picture});
    return picture;
}

class StoredPicture : public Patch {
public:
    Output<Image> image{this, "image"};

    QStringList plugInKeys() const override { return {QStringLiteral("data")}; }
    void setSerializedValue(const QVariant& value, const QString&) override {
        image = value.typeId() == QMetaType::QByteArray ? Image(decodedOnce(value.toByteArray()))
                                                        : portValue<Image>(value).value_or(Image());
    }
    bool execute(const Execution&) override { return true; }
};

const bool registered =
    PatchRegistry::add<StoredPicture>({"StoredPicture", "Picture",
                                       "A picture that the composition brings along. \"data\" holds the bytes of an "
                                       "image file; {\"file\": \"logo.png\"} takes "
                                       "them from a file beside the JSON.",
                                       R"("sign": {"class": "StoredPicture", "data": {"file": "sign.png"}})"});

} // namespace
} // namespace vela
