#include "app/kinds/ndi/output/HYNDIWriterOutputDestination.h"

#include "app/base/files/HYMovieUtilities.h"
#include "app/base/uikit/controls/images/NumberedImages.h"
#include "app/core/audio/graph/HYAudioGraph.h"
#include "app/core/outputs/HYOutputDestinationError.h"
#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/Show.h"
#include "app/kinds/devices/OwnFeeds.h"
#include "app/kinds/ndi/NMMNDISettings.h"
#include "app/kinds/ndi/NMMNDISource.h"
#include "app/kinds/ndi/output/HYNDIOutputDispatcher.h"
#include "libs/foundation/Strings.h"
#include "libs/ndi/NDIInformation.h"
#include "platform/object/NotificationCenter.h"

#include <QSysInfo>

namespace vela {

namespace {

const QString lostFailsafe = QStringLiteral("failsafe"); // a subject of troubles

const QString mark = QStringLiteral("NDI®"); // "velaCast NDI" on the network

// So that two outputs that nobody has named can be told apart, here and on the network.
void numberTitle(HYOutputDestination& output) {
    QStringList titles;
    for (const auto& other : output.context()->document()->outputDestinationManager->toArray())
        titles.append(other->title());
    const bool isNamed = !output.title_backingStore().isEmpty();
    if (!titles.contains(output.title())) return;
    output.title_backingStore = uniqueStringByIncrementing(
        isNamed ? output.title() : mark, [&](const QString& each) { return each == mark || titles.contains(each); });
}

const bool added = addOutputKind<HYNDIWriterOutputDestination>(
    {.representedType = "HYNDIWriterOutputDestination",
     .typeIdentifier = "com.nemba.velaCast.outputDestination.ndi",
     .outputType = HYShowStateProvider::NDISender,
     .typeDescription = "NDI®",
     .settingsKey = "ndiSenderSettings",
     .name = "NDI®",
     .categoryKey = "cccc Writer",
     .iconType = HYImageNDIOutputType,
     .helpText = "Creates an NDI® sender that broadcasts the program output on the network.",
     .helpTopic = "HYHTOutputDestinationsNDI",
     .unavailableReason = NDIInformation::unavailableReason,
     .prepare = numberTitle,
     .resumes = true,
     .usageName = "NDIPlayout"});

// The names under which this process sends. Receivers find a source by its name alone.
class SenderNames {
public:
    QString take(const QString& wanted) {
        std::lock_guard lock(mutex_);
        const QString name =
            uniqueStringByIncrementing(wanted, [this](const QString& each) { return taken_.contains(each); });
        taken_.insert(name);
        return name;
    }
    void giveBack(const QString& name) {
        std::lock_guard lock(mutex_);
        if (taken_.remove(name)) former_.insert(name);
    }
    // What is still listed under these is left of outputs that have gone, and the next ones will bear their names.
    QStringList former() {
        std::lock_guard lock(mutex_);
        return (former_ - taken_).values();
    }

private:
    std::mutex mutex_;
    QSet<QString> taken_, former_;
};

SenderNames& senderNames() {
    static auto& names = *new SenderNames;
    return names;
}

const bool knowsOwnFeeds = addOwnFeeds([](const NMMCaptureDevice& device, const Show& show) {
    const auto* feed = dynamic_cast<const NMMNDISource*>(&device);
    if (!feed) return false;
    QStringList names = senderNames().former();
    for (const auto& each : show.outputDestinationManager->toArray())
        if (const auto output = std::dynamic_pointer_cast<HYNDIWriterOutputDestination>(each))
            names.append(output->senderName());
    return std::ranges::any_of(names, [&](const QString& name) {
        const QString onTheNetwork = QStringLiteral("%1 (%2)").arg(QSysInfo::machineHostName(), name);
        return feed->source->name().compare(onTheNetwork, Qt::CaseInsensitive) == 0;
    });
});

QStringList sendGroups() {
    return NMMNDISettings::sharedSettings().sendGroups().keys();
}

} // namespace

Ref<HYOutputDestinationSettings> HYNDIWriterOutputDestination::makeSettings() {
    const auto own = make<HYNDISenderSettings>(context(), videoProvider(), audioProvider());
    own->delegate = weakOf(this);
    return own;
}

Ref<HYNDISenderSettings> HYNDIWriterOutputDestination::ndiSenderSettings() const {
    return std::static_pointer_cast<HYNDISenderSettings>(settings());
}

// By its UUID: a stranger's output may have any title.
QList<Reach> HYNDIWriterOutputDestination::reaches() const {
    return {{QStringLiteral("Send picture and sound into the network"), "NDI® output " + uuid()}};
}

// ---- The source on the network

void HYNDIWriterOutputDestination::appear() {
    createNDIWriter();
    tokens_.push_back(title_backingStore.observe(this, [this](const QString&) { rename(); }));
    tokens_.push_back(ndiSenderSettings()->failsafeSource.observe(this, [this](const auto& failsafe) {
        troubles->withdraw(lostFailsafe); // it is back, or another one is chosen
        if (ndiWriter_ && failsafe && failsafe->receiver) ndiWriter_->setFailsafeSource(failsafe->receiver);
    }));
    tokens_.push_back(NotificationCenter::shared().observe(
        this, NMMNDISettingsDidChangeNotification, &NMMNDISettings::sharedSettings(), [this](Notification& notice) {
            if (ndiWriter_ &&
                notice.userInfo.value(NMMNDISettingsDidChangeNotificationChangeKey) == NMMNDISettingsSendGroupsKey)
                ndiWriter_->setGroups(sendGroups());
        }));
    tokens_.push_back(Reach::observe(this, [this](const QList<Reach>&) {
        if (!ndiWriter_) createNDIWriter();
    }));
}

void HYNDIWriterOutputDestination::willLeaveShow() {
    tokens_.clear();
    HYWriterOutputDestination::willLeaveShow();
    if (const auto writer = std::exchange(ndiWriter_, nullptr)) writer->withdraw(); // the next show wants the name
    senderNames().giveBack(std::exchange(senderName_, {}));
}

QString HYNDIWriterOutputDestination::senderNameForTitle(QString title) {
    if (title.isEmpty()) title = mark;
    title.replace(mark, "velaCast " + mark);
    return title.removeIf([](QChar character) {
        return !character.isLetterOrNumber() && !character.isMark() && !QStringView(u" _.").contains(character);
    });
}

void HYNDIWriterOutputDestination::createNDIWriter() {
    const auto engine = audioEngine();
    senderNames().giveBack(senderName_);
    wantedName_ = senderNameForTitle(title_backingStore);
    senderName_ = senderNames().take(wantedName_);
    const auto name = granted(senderName_);
    ndiWriter_ = name ? make<NMMONDIWriter>(*name, sendGroups()) : nullptr;
    if (!ndiWriter_) return;
    ndiWriter_->setNdiDelegate(weakOf(this));
    ndiWriter_->setAudioFormatDescription(std::make_shared<FormatDescription>(
        FormatDescription{.mediaType = MediaType::Audio,
                          .subtype = fourCharCode("lpcm"),
                          .audio = AudioStreamDescription::planarFloat(engine ? engine->sampleRate() : 0, 2)}));
    readWriterState();
}

// The title may have been set to what it was: remote control sends it with every change.
void HYNDIWriterOutputDestination::rename() {
    if (senderNameForTitle(title_backingStore) == wantedName_) return;
    const bool wasActive = isActive();
    if (wasActive) stop();
    createNDIWriter();
    if (wasActive) start();
}

// ---- Running

void HYNDIWriterOutputDestination::runDidBegin() {
    HYWriterOutputDestination::runDidBegin();
    if (senderName() != senderName_)
        logWarning(QStringLiteral("The name \"%1\" is taken. Receivers find this output as \"%2\".")
                       .arg(senderName_, senderName()));
}

// All runs share the writer, so one waits until the one before is done with it.
void HYNDIWriterOutputDestination::endRun(const Error&, bool, const Done& ended) {
    stopRun([ended](const Result<void>&) { ended({}); });
}

Result<Ref<HYOutputDispatcher>> HYNDIWriterOutputDestination::dispatcherForRun() {
    if (!ndiWriter_) createNDIWriter(); // it was allowed just now
    if (!ndiWriter_) return HYOutputDestinationError::errorWithCode(HYOutputDestinationError::FailedToCreateWriter);
    const auto own = ndiSenderSettings();
    const auto failsafe = own->failsafeSource();
    ndiWriter_->setFailsafeSource(failsafe ? failsafe->receiver : nullptr);
    ndiWriter_->setSendYUVFormat(own->sendYUVFormat);
    ndiWriter_->setVideoFormatDescription(scaledFormat());
    readWriterState();
    return Ref<HYOutputDispatcher>(
        make<HYNDIOutputDispatcher>(context(), videoProvider(), ndiWriter_, audioProvider(), own->frameRateOption()));
}

// Null when the pictures go as they are. Remote control may have set any size.
std::shared_ptr<const FormatDescription> HYNDIWriterOutputDestination::scaledFormat() {
    const QSizeF wanted = ndiSenderSettings()->targetVideoSize();
    if (wanted.width() < 1 || wanted.height() < 1 || wanted == videoProvider()->videoSize()) return nullptr;
    const auto& limits = HYMovieUtilities::sharedUtilities();
    const QSizeF bounded = wanted.boundedTo(QSizeF(limits.maxWidth, limits.maxHeight));
    const QSize size(int(bounded.width()), int(bounded.height()));
    if (bounded != wanted)
        logWarning(
            QStringLiteral("The video size is too large. Sending %1 × %2.").arg(size.width()).arg(size.height()));
    return std::make_shared<FormatDescription>(
        FormatDescription{.subtype = uint32_t(PixelFormat::UYVY), .dimensions = size});
}

void HYNDIWriterOutputDestination::readWriterStateSoon() {
    Queue::main().async([weak = weakOf(this)] {
        if (const auto self = weak.lock(); self && self->ndiWriter_) self->readWriterState();
    });
}

void HYNDIWriterOutputDestination::readWriterState() {
    const auto update = [](auto& property, auto value) {
        if (property() != value) property = value;
    };
    const auto own = ndiSenderSettings();
    update(own->connections, ndiWriter_->connections());
    update(own->onPreview, ndiWriter_->onPreview());
    update(own->onProgram, ndiWriter_->onProgram());
}

void HYNDIWriterOutputDestination::failsafeSourceDidVanish(const QString& name, HYNDISenderSettings&) {
    logLoss(lostFailsafe, QStringLiteral("The selected failsafe source %1 disappeared from the network.").arg(name),
            QStringLiteral("Check your network or the failsafe source's network connectivity. Select another source "
                           "if the selected one is no longer available."));
}

} // namespace vela
