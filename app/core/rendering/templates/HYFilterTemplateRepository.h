#pragma once

#include "app/core/rendering/templates/HYCompositionRepository.h"
#include "app/core/rendering/templates/HYFilterTemplate.h"

namespace vela {

// All filters that a source can be given: the application's own set, and those of the user. Listed by name, the user's
// first.
class HYFilterTemplateRepository : public HYCompositionRepository {
public:
    // Where filters are found, in this order; of equal ones the first is kept.
    struct Places {
        QStringList systemFilters, customFilters;
        QString imports; // where imported ones go
        static Places standard();
    };

    // The first call begins to load, in the background.
    static HYFilterTemplateRepository& sharedFilterTemplateRepository();
    explicit HYFilterTemplateRepository(const Places& places = Places::standard());

    using ImportHandler = std::function<void(const Ref<HYFilterTemplate>& filterTemplate, const Error& error)>;
    // Copies the file to the user's filters, over an earlier one of that name, and adds it. The handler is called once,
    // on a background queue, with neither template nor error when the file is no image filter.
    void importFilter(const QUrl& url, ImportHandler completionHandler);
    // Tells the user how it went.
    void importFilterWithAlertConfirmation(const QUrl& url);

    Template templateAtURL(const QUrl& url) const override;

protected:
    void setup() override;
    QStringList fileExtensions() const override;

private:
    void loadTemplates();
    Result<Ref<HYFilterTemplate>> copyAndRead(const QUrl& url) const;

    const Places places_;
};

// Posted on the main thread, when the template is in the repository. The user info has it under "filterTemplate".
inline const QString HYFilterTemplateRepositoryDidImportFilterTemplateNotification =
    QStringLiteral("HYFilterTemplateRepositoryDidImportFilterTemplateNotification");

} // namespace vela
