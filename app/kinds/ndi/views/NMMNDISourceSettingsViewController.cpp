#include "app/base/uikit/controls/kit/Fonts.h"
#include "app/base/uikit/controls/kit/Form.h"
#include "app/kinds/ndi/NMMNDISource.h"
#include "platform/ui/Desktop.h"
#include "platform/ui/Views.h"

namespace vela {

namespace {

// What the sender said about itself when the view was opened.
template <MediaType mediaType> class NMMNDISourceSettingsViewController : public ViewController {
public:
    explicit NMMNDISourceSettingsViewController(const Ref<NMMNDISource>& device) : device_(device) {
        addAction("openRemoteControlURL:", [this](auto&) { openURL(device_->source->remoteControlURL); });
    }

private:
    QWidget* loadView() override {
        constexpr bool isAudioSource = mediaType == MediaType::Audio;
        Form form(this);
        QVariantMap metadata = device_->metadata();
        metadata.remove(isAudioSource ? "Video Format" : "Audio Format");
        QStringList labels = metadata.keys();
        labels.sort(Qt::CaseInsensitive);
        for (const QString& label : std::as_const(labels))
            form.row(label + ':', new Label(metadata[label].toString())).setMinimumWidth(340);
        form.gap();
        if (!isAudioSource) form.check("Low bandwidth", "lowBandwidth");
        form.button("Open Web Control", "openRemoteControlURL:")
            .setEnabled(!device_->source->remoteControlURL().isEmpty());
        return form.view();
    }

    const Ref<NMMNDISource> device_;
};

template <MediaType type> bool addViewOf() {
    return addView<NMMNDISource, NMMNDISourceSettingsViewController<type>>(deviceSettingsRole(type));
}

const bool added = addViewOf<MediaType::Video>() && addViewOf<MediaType::Audio>();

} // namespace

} // namespace vela
