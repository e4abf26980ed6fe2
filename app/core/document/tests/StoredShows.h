#pragma once

#include "app/core/document/HYDocument.h"
#include "app/core/document/ShowSaver.h"
#include "platform/testing/Testing.h"

namespace vela {

// Both return when it is done, as no user is there to be asked or told.
inline Result<void> storeShow(const Ref<HYDocument>& show, const QUrl& url, HYDocument::SaveOperation operation) {
    std::optional<Result<void>> result;
    show->saver().save(url, operation, [&](const Result<void>& end) { result = end; });
    if (!testing::spinUntil([&] { return result.has_value(); }, 120000)) qFatal("The show is not saved.");
    return *result;
}
inline Result<void> storeTemplate(const Ref<HYDocument>& show, const QUrl& url, const QString& description) {
    std::optional<Result<void>> result;
    show->saveAsTemplate(url, description, [&](const Result<void>& end) { result = end; });
    if (!testing::spinUntil([&] { return result.has_value(); }, 120000)) qFatal("The template is not saved.");
    return *result;
}

} // namespace vela
