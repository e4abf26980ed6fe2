#include "app/base/uikit/system/VideoRegion.h"

#include "platform/data/Bundle.h"
#include "platform/data/PropertyList.h"
#include "platform/data/Values.h"

namespace vela {

bool regionUsesNTSC(const QLocale& locale) {
    static const auto countries = [] {
        const auto list =
            readPropertyListFile(Bundle::main().resource(QStringLiteral("NTSC"), QStringLiteral("plist")));
        return list ? stringListValue(list->root) : std::nullopt;
    }();
    const QString country = locale.name().section('_', 1); // two letters; the world and continents have numbers
    return !countries || country.size() != 2 || countries->contains(country);
}

MediaTime regionDefaultVideoFrameRate(const QLocale& locale) {
    return {1, regionUsesNTSC(locale) ? 30 : 25};
}

} // namespace vela
