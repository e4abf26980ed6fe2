#include "app/core/sources/templates/UnavailableTemplates.h"

#include <map>

namespace vela {

namespace {

auto& reasons() {
    static std::map<QString, std::function<QString()>> all;
    return all;
}

} // namespace

bool addUnavailableReason(const QString& templateClass, std::function<QString()> reason) {
    return reasons().emplace(templateClass, std::move(reason)).second;
}

QString unavailableReasonForTemplate(const QString& templateClass) {
    const auto found = reasons().find(templateClass);
    return found == reasons().end() ? QString() : found->second();
}

} // namespace vela
