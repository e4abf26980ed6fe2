// Lets Qt read HEIC files, as phones take photos: whoever reads pictures can read these.
#define QT_STATICPLUGIN

#include <QColorSpace>
#include <QImageIOPlugin>
#include <libheif/heif.h>
#include <memory>

namespace {

template <auto release> struct Releaser {
    template <typename Thing> void operator()(Thing* thing) const { release(thing); }
};

class HeifHandler : public QImageIOHandler {
public:
    static bool knows(QIODevice* device) {
        const QByteArray head = device && device->isReadable() ? device->peek(12) : QByteArray();
        const QByteArray brand = head.mid(8); // films begin in the same way
        return head.mid(4, 4) == "ftyp" && (brand == "heic" || brand == "heix" || brand == "mif1");
    }

    bool canRead() const override {
        if (!picture_ && !knows(device())) return false;
        setFormat("heic");
        return true;
    }

    bool supportsOption(ImageOption option) const override { return option == Size; }
    // As it is seen: the library turns pictures by itself.
    QVariant option(ImageOption option) const override {
        if (option != Size || !open()) return {};
        return QSize(heif_image_handle_get_width(picture_.get()), heif_image_handle_get_height(picture_.get()));
    }

    bool read(QImage* image) override {
        if (!open()) return false;
        const Picture picture = std::move(picture_);
        const std::unique_ptr<heif_decoding_options, Releaser<heif_decoding_options_free>> options(
            heif_decoding_options_alloc());
        options->convert_hdr_to_8bit = true;
        heif_image* decoded = nullptr;
        const heif_error error = heif_decode_image(picture.get(), &decoded, heif_colorspace_RGB,
                                                   heif_chroma_interleaved_RGBA, options.get());
        if (error.code != heif_error_Ok) return false;
        int stride = 0;
        const uint8_t* const pixels = heif_image_get_plane_readonly(decoded, heif_channel_interleaved, &stride);
        const bool hasAlpha = heif_image_handle_has_alpha_channel(picture.get());
        *image = QImage(
            pixels, heif_image_get_width(decoded, heif_channel_interleaved),
            heif_image_get_height(decoded, heif_channel_interleaved), stride,
            hasAlpha ? QImage::Format_RGBA8888 : QImage::Format_RGBX8888,
            [](void* held) { heif_image_release(static_cast<heif_image*>(held)); }, decoded);

        QByteArray profile(qsizetype(heif_image_handle_get_raw_color_profile_size(picture.get())), '\0');
        if (!profile.isEmpty() &&
            heif_image_handle_get_raw_color_profile(picture.get(), profile.data()).code == heif_error_Ok)
            image->setColorSpace(QColorSpace::fromIccProfile(profile));
        return !image->isNull();
    }

private:
    using Picture = std::unique_ptr<heif_image_handle, Releaser<heif_image_handle_release>>;

    // Reads the file's head; what is known of the picture stays until it was read.
    bool open() const {
        if (picture_) return true;
        if (!knows(device())) return false;
        bytes_ = device()->readAll();
        file_.reset(heif_context_alloc());
        heif_image_handle* found = nullptr;
        if (heif_context_read_from_memory_without_copy(file_.get(), bytes_.constData(), size_t(bytes_.size()), nullptr)
                .code == heif_error_Ok)
            heif_context_get_primary_image_handle(file_.get(), &found);
        picture_.reset(found);
        return found;
    }

    mutable QByteArray bytes_; // outlive the file, and that the picture
    mutable std::unique_ptr<heif_context, Releaser<heif_context_free>> file_;
    mutable Picture picture_;
};

} // namespace

// Outside of all namespaces, where Qt's macros look for it.
class HeifPictures : public QImageIOPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID "org.qt-project.Qt.QImageIOHandlerFactoryInterface" FILE "HeifPictures.json")

public:
    Capabilities capabilities(QIODevice* device, const QByteArray& format) const override {
        const bool isHeif = format.isEmpty() ? HeifHandler::knows(device) : format == "heic" || format == "heif";
        return isHeif ? Capabilities(CanRead) : Capabilities();
    }
    QImageIOHandler* create(QIODevice* device, const QByteArray& format) const override {
        auto* handler = new HeifHandler;
        handler->setDevice(device);
        handler->setFormat(format);
        return handler;
    }
};

#include "HeifPictures.moc"

Q_IMPORT_PLUGIN(HeifPictures)
