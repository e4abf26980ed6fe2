#include "app/window/mixer/AudioProviderChooser.h"

#include "app/core/outputs/providers/HYAudioProvider.h"
#include "app/core/show/Show.h"
#include "app/core/sources/HYSource.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/sources/repository/SourceMenus.h"
#include "platform/threads/MainThread.h"
#include "platform/ui/Menu.h"

namespace vela {

static const QString missing = QStringLiteral("missing"); // in place of the identifier that names nothing now

void AudioProviderChooser::setup() {
    delegate = refOf(this);
    audioEngine = provider_->audioEngine();
    showAudioLevelMeter = true;
}

void AudioProviderChooser::viewWillAppear() {
    HYAudioMixChooserViewController::viewWillAppear();
    updateMenuOn(HYSourceRepositorySourceMenuesNeedsUpdateNotification, nullptr);
    updateMenuOn(HYSourceNameDidChangeNotification, nullptr);
    // Later, since a choice changes the provider in several steps.
    for (const char* key : {"mixConfiguration", "audioSourceIdentifier"})
        tokens_.push_back(provider_->observe(this, key, [weak = weakOf(this)](const Change&) {
            Queue::main().async([weak] {
                if (const auto self = weak.lock()) self->updateAudioMixMenu();
            });
        }));
}

uint32_t AudioProviderChooser::currentAudioMix() const {
    return provider_->playedMix();
}

void AudioProviderChooser::audioMixChooserSelectedAudioMix(uint32_t mix) {
    provider_->changeWithUndo([&] { provider_->selectAudioMix(mix); });
}

std::optional<bool> AudioProviderChooser::allowsDeletion(uint32_t mix) const {
    return provider_->allowsDeletion(mix);
}

QVariant AudioProviderChooser::currentValue() const {
    const QString identifier = provider_->isMissing() ? missing : provider_->audioSourceIdentifier();
    return identifier.isEmpty() ? QVariant() : identifier;
}

void AudioProviderChooser::audioMixChooserSelectedValue(const QVariant& value) {
    if (value.typeId() == QMetaType::QString && value != missing)
        provider_->changeWithUndo([&] { provider_->selectSoloSource(value.toString()); });
}

QList<AudioProviderChooser::Item> AudioProviderChooser::appendMenuItemsFirst() const {
    const auto& mix = provider_->mixMinus;
    return mix ? QList<Item>{{mix->title(), mix->mixID()}} : QList<Item>();
}

QList<AudioProviderChooser::Item> AudioProviderChooser::appendMenuItemsLast() const {
    const auto show = provider_->document();
    if (!show || !show->sourceRepository) return {};
    const auto menu =
        sourcesMenu(*show->sourceRepository,
                    {.filter = HYAudioProvider::isOfferedAlone, .includeZoomSources = true, .useIdentifiers = true});
    QList<Item> items;
    if (const auto mix = provider_->mixConfiguration(); mix && provider_->isMissing())
        items.append({QStringLiteral("Missing (plays %1)").arg(mix->title()), missing});
    for (const MenuItem* item : menu->items()) items.append({item->title(), item->representedObject, item->icon()});
    return items;
}

} // namespace vela
