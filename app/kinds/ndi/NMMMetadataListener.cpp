#include "app/kinds/ndi/NMMMetadataListener.h"

#include "app/core/document/HYDocumentController.h"
#include "app/core/show/HYShowController.h"
#include "app/core/show/HYShowMetadata.h"
#include "app/core/show/HYShowSettings.h"
#include "platform/data/Bundle.h"
#include "platform/data/Values.h"
#include "platform/object/NotificationCenter.h"
#include "platform/threads/Queue.h"

namespace vela {

namespace {

double framesPerSecond(const MediaTime& duration) {
    return duration.value > 0 ? double(duration.timescale) / double(duration.value) : 0;
}

} // namespace

NMMMetadataListener& NMMMetadataListener::sharedListener() {
    static const auto& listener = *new Ref<NMMMetadataListener>(make<NMMMetadataListener>());
    return *listener;
}

void NMMMetadataListener::setup() {
    metadata_.manufacturer = "Nemba Software";
    metadata_.productShortName = Bundle::main().information("CFBundleName").toString();
    metadata_.productVersion = Bundle::main().information("CFBundleShortVersionString").toString();
    metadata_.productLongName = metadata_.productShortName + ' ' + metadata_.productVersion;
    metadata_.serialNumber = "";
    metadata_.sessionName = "Untitled";
    metadata_.channels = 2;
    metadata_.progressive = true;

    const auto& documents = HYDocumentController::sharedDocumentController().documents;
    documentsToken_ = documents.observe(this, [this](const Change&) { describeFirstShow(); });
    describeFirstShow();
}

void NMMMetadataListener::describeFirstShow() {
    const auto show = HYDocumentController::sharedDocumentController().documents().value(0);
    if (!show || show == described_.lock()) return;
    described_ = show;
    const Ref<HYShowSettings> settings = show->showController->showSettings;
    const Ref<HYShowMetadata> title = show->showController->showMetadata;
    {
        std::lock_guard lock(mutex_);
        metadata_.sessionName = title->displayShowTitle();
        metadata_.width = settings->width;
        metadata_.height = settings->height;
        metadata_.frameRate = framesPerSecond(settings->frameRate);
        metadata_.channels = settings->channelCount;
        metadata_.sampleRate = settings->audioSampleRate;
    }
    const auto follow = [this](const QString& name, const Object* sender) {
        return NotificationCenter::shared().observe(this, name, sender,
                                                    [this](Notification& notice) { update(notice.userInfo); });
    };
    tokens_.clear();
    tokens_.push_back(follow(HYShowMetadataTitleDidChangeNotification, title.get()));
    for (const QString& name : {HYDocumentVideoSizeDidChangeNotification, HYDocumentFrameRateDidChangeNotification,
                                HYDocumentSampleRateDidChangeNotification})
        tokens_.push_back(follow(name, show.get()));
    update({});
}

NMMMetadata NMMMetadataListener::metadata() const {
    std::lock_guard lock(mutex_);
    return metadata_;
}

void NMMMetadataListener::setDelegate(const Weak<NMMMetadataListenerDelegate>& delegate) {
    std::lock_guard lock(mutex_);
    delegate_ = delegate;
}

void NMMMetadataListener::update(const QVariantMap& userInfo) {
    std::lock_guard lock(mutex_);
    if (const QSize size = userInfo[HYDocumentVideoSizeKey].toSize(); size.isValid()) {
        metadata_.width = size.width();
        metadata_.height = size.height();
    }
    if (const auto duration = fromVariant<MediaTime>(userInfo[HYDocumentFrameRateKey]); duration && duration->isValid())
        metadata_.frameRate = framesPerSecond(*duration);
    if (const auto rate = doubleValue(userInfo[HYDocumentSampleRateKey])) metadata_.sampleRate = *rate;
    if (const auto title = stringValue(userInfo[HYShowMetadataTitleKey])) metadata_.sessionName = *title;

    Queue::main().async([self = refOf(this), weak = delegate_] {
        if (const auto delegate = weak.lock()) delegate->metadataListenerUpdatedMetadata(*self, self->metadata());
    });
}

NDIMetadata NMMMetadataConverter::updateNDIMetadata(NDIMetadata record, const NMMMetadata& metadata) {
    for (const auto text :
         {&NDIMetadata::sessionName, &NDIMetadata::serialNumber, &NDIMetadata::manufacturer,
          &NDIMetadata::productLongName, &NDIMetadata::productShortName, &NDIMetadata::productVersion})
        if (!(metadata.*text).isNull()) record.*text = metadata.*text;
    for (const auto count : {&NDIMetadata::width, &NDIMetadata::height, &NDIMetadata::channels})
        if (metadata.*count != 0) record.*count = metadata.*count;
    for (const auto rate : {&NDIMetadata::frameRate, &NDIMetadata::sampleRate})
        if (metadata.*rate != 0) record.*rate = metadata.*rate;
    record.progressive = metadata.progressive;
    return record;
}

} // namespace vela
