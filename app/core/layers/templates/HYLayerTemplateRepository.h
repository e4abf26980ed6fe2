#pragma once

#include "app/core/layers/templates/HYLayerTemplate.h"
#include "app/core/rendering/templates/HYCompositionRepository.h"

namespace vela {

// All kinds of layers: the application's, the user's, the maker's packages, and apart from them what shows brought
// along. Listed by category, favourites first.
class HYLayerTemplateRepository : public HYCompositionRepository {
public:
    struct Places {
        QStringList folders; // in this order; of equal templates the first is kept
        QString imports;     // where imported ones go
        static Places standard();
    };

    // The first call begins to load, in the background. Loading never needs the main thread or the network.
    static HYLayerTemplateRepository& sharedLayerTemplateRepository();
    explicit HYLayerTemplateRepository(const Places& places = Places::standard());

    // Adds the maker's packages, installed or not, as soon as their index is there. Shows do not wait for that.
    void loadRemotePackages();

    // The newest, or the one that fits a stored version. Null when there is none.
    Ref<HYLayerTemplate> layerTemplate(const QString& compositionIdentifier, std::optional<double> version = {}) const;
    // See `templateForShow`.
    Ref<HYLayerTemplate> layerTemplateForShow(const Ref<Show>& show, const QString& compositionIdentifier,
                                              std::optional<double> version = {});

    // Handlers are called once, on the main thread.
    using ImportHandler = std::function<void(const Ref<HYLayerTemplate>& layerTemplate, const Error& error)>;
    // Completes what the file lacks to be a layer, stores it with the user's layers and adds it.
    void importLayer(const QUrl& url, ImportHandler completionHandler);
    void importLayerWithAlertConfirmation(const QUrl& url);
    // Writes the composition as a layer of its own, with a new identifier and version 1.
    void exportLayer(const Ref<HYLayerTemplate>& layerTemplate, const QUrl& url,
                     std::function<void(const Result<void>&)> completionHandler);

    // Leaves one heading above each group of the list as it is shown. Main thread.
    void updateCategoryHeadlines();

    Template templateAtURL(const QUrl& url) const override;

protected:
    void setup() override;

private:
    using Group = std::pair<qint64, QString>; // place and title: categories that are not known share a place

    void loadLayerTemplates();
    void addRemotePackage(const QString& package);
    Ref<HYLayerTemplate> read(const QString& path) const;

    const Places places_;
    const Queue files_{QStringLiteral("HYLayerTemplateRepository")}; // loads, imports and exports, one by one
    QMap<Group, Ref<HYLayerTemplate>> headlines_;                    // main thread
};

// Posted on the main thread. The user info has the template that was read from the written file.
inline const QString HYLayerTemplateRepositoryDidImportLayerTemplateNotification =
    QStringLiteral("HYLayerTemplateRepositoryDidImportLayerTemplateNotification");
inline const QString HYLayerTemplateRepositoryDidExportLayerTemplateNotification =
    QStringLiteral("HYLayerTemplateRepositoryDidExportLayerTemplateNotification");
inline const QString HYLayerTemplateRepositoryLayerTemplateKey = QStringLiteral("layerTemplate");

} // namespace vela
