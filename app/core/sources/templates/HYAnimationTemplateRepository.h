#pragma once

#include "app/core/rendering/templates/HYCompositionRepository.h"
#include "app/core/sources/templates/HYAnimationTemplate.h"

namespace vela {

// All compositions that can be added as sources: the application's, the user's, and the maker's packages.
class HYAnimationTemplateRepository : public HYCompositionRepository {
public:
    struct Places {
        QStringList folders; // in this order; of equal templates the first is kept
        QString imports;     // where imported ones go
        static Places standard();
    };

    // The first call begins to load, in the background. Loading never needs the main thread or the network.
    static HYAnimationTemplateRepository& sharedAnimationTemplateRepository();
    explicit HYAnimationTemplateRepository(const Places& places = Places::standard());

    // As soon as their index is there, lists the maker's packages: those that are not installed as templates without a
    // composition. Call it again after a download.
    void updateRemoteTemplates();

    using ImportHandler = std::function<void(const Ref<HYAnimationTemplate>& animationTemplate, const Error& error)>;
    // Copies the file to the user's animations, over an earlier one of that name, and adds it. The handler is called
    // once, on a background queue, with neither template nor error when the file holds no composition.
    void importAnimation(const QUrl& url, ImportHandler completionHandler);
    // Tells the user how it went.
    void importAnimationAtURLWithAlertConfirmation(const QUrl& url);

    Template templateAtURL(const QUrl& url) const override;

protected:
    void setup() override;
    QStringList fileExtensions() const override;

private:
    void updateRemotePackage(const QString& package);

    const Places places_;
    const Queue files_{QStringLiteral("HYAnimationTemplateRepository"), Queue::Serial, Queue::Quality::UserInitiated};
};

// Posted on the main thread, when the template is in the repository. The user info has it.
inline const QString HYAnimationTemplateRepositoryDidImportAnimationTemplateNotification =
    QStringLiteral("HYAnimationTemplateRepositoryDidImportAnimationTemplateNotification");
inline const QString HYAnimationTemplateRepositoryAnimationTemplateKey = QStringLiteral("animationTemplate");

} // namespace vela
