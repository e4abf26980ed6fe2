#include "app/core/sources/kinds/HYNoneVideoSource.h"

#include "app/core/sources/SourceKind.h"
#include "app/core/sources/base/InputRecords.h"

namespace vela {

static const bool added =
    addSourceKind<HYNoneVideoSource>("HYNoneVideoSource", "com.nemba.velaCast.sources.noneVideoSource");

const Ref<HYNoneVideoSource>& HYNoneVideoSource::sharedNoneSource() {
    static const auto& shared = *new Ref([] {
        auto source = make<HYNoneVideoSource>(nullptr);
        source->setIdentifier(HYNoneSourceIdentifier);
        return source;
    }());
    return shared;
}

void HYNoneVideoSource::setup() {
    HYSource::setup();
    setName(QStringLiteral("None"));
}

QVariantMap HYNoneVideoSource::data() const {
    return placeholderData;
}

bool HYNoneVideoSource::isEquivalentToDictionaryRepresentation(const QVariantMap& dictionary) const {
    return dictionary.value("identifier") == identifier();
}

} // namespace vela
