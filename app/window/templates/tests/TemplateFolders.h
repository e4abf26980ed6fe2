#pragma once

#include "app/window/templates/HYDocumentTemplateManager.h"
#include "platform/data/Files.h"
#include "platform/data/PropertyList.h"

#include <QDir>
#include <gtest/gtest.h>

namespace vela::testing {

inline QString ownTemplate(const QString& name = {}) {
    return HYDocumentTemplateManager::userTemplateURL().toLocalFile() + '/' + name;
}

inline void removeOwnTemplates() {
    for (const QString& name : QDir(ownTemplate()).entryList(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot))
        EXPECT_TRUE(removeItem(ownTemplate(name)));
}

inline QUrl writeTemplate(const QString& path, const QVariantMap& metadata = {}, const QVariantMap& settings = {}) {
    QDir().mkpath(path);
    const QVariantMap state{{"showSettings", settings}};
    EXPECT_TRUE(writePropertyListFile(path + "/Document.plist",
                                      QVariantMap{{"templateMetadata", metadata}, {"documentState", state}}));
    return QUrl::fromLocalFile(path);
}

inline QString descriptionOf(const QString& path) {
    const QVariantMap document = readDictionaryFile(path + "/Document.plist").valueOr({});
    return document["templateMetadata"].toMap()["description"].toString();
}

} // namespace vela::testing
