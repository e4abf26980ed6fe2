#include "app/core/outputs/HYOutputDestinationManager.h"
#include "app/core/show/Show.h"
#include "app/core/show/ShowAttachment.h"
#include "app/core/sources/repository/HYSourceRepository.h"
#include "app/core/undo/DocumentUndo.h"
#include "app/kinds/social/source/HYSocialSource.h"
#include "app/kinds/streaming/HYStreamWriterOutputDestination.h"
#include "platform/object/NotificationCenter.h"

namespace vela {

// Gives each stream output of a show a hidden social source, which comes and goes with it, outside of undo.
class SocialCompanions : public ShowAttachment {
public:
    using ShowAttachment::ShowAttachment;
    void cleanup() override { observers_.clear(); }

    void read(const QVariantMap&) override {
        for (const auto& source : socialSources()) source->updateOutputdestinationFromInitialProperties();
        for (const auto& output : show()->outputDestinationManager->toArray())
            if (const auto stream = std::dynamic_pointer_cast<HYStreamWriterOutputDestination>(output))
                didAddOutputDestination(stream);
    }

private:
    using Output = Ref<HYStreamWriterOutputDestination>;

    void setup() override {
        hear(HYDocumentDidAddOutputDestinationNotification, &SocialCompanions::didAddOutputDestination);
        hear(HYDocumentWillRemoveOutputDestinationNotification, &SocialCompanions::willRemoveOutputDestination);
    }

    void hear(const QString& name, void (SocialCompanions::*handler)(const Output&)) {
        observers_.push_back(NotificationCenter::shared().observe(
            this, name, show()->outputDestinationManager.get(), [this, handler](Notification& heard) {
                const auto output = fromVariant<Output>(heard.userInfo.value(HYDocumentOutputDestinationUserInfoKey));
                if (output && *output && show()) (this->*handler)(*output);
            }));
    }

    void didAddOutputDestination(const Output& output) {
        if (companionOf(output)) return;
        const UndoDisabled noUndo(show()->undo);
        const auto companion = make<HYSocialSource>(show());
        companion->hideFromSourceRepository = true;
        companion->setRepresentedOutputDestination(output);
        show()->sourceRepository->insertSource(companion);
    }

    void willRemoveOutputDestination(const Output& output) {
        const UndoDisabled noUndo(show()->undo);
        if (const auto companion = companionOf(output)) show()->sourceRepository->removeSource(companion);
    }

    QList<Ref<HYSocialSource>> socialSources() const {
        return show()->sourceRepository->sourcesWithKindOfClass<HYSocialSource>();
    }

    Ref<HYSocialSource> companionOf(const Output& output) const {
        for (const auto& source : socialSources())
            if (source->representedOutputDestination().lock() == output) return source;
        return nullptr;
    }

    std::vector<Token> observers_;
};

static const bool added = addShowAttachment<SocialCompanions>();

} // namespace vela
