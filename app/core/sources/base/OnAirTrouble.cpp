#include "app/core/sources/base/OnAirTrouble.h"

#include "app/base/shell/events/Troubles.h"

namespace vela {

std::vector<Token> tellWhenMissedOnAir(HYSource& source, const QStringList& keys, std::function<QString()> lacks) {
    const auto tell = [&source, lacks = std::move(lacks)](const Change&) {
        source.troubles->tell("on air", {.text = source.tallyState() == HYTallyStateProgram ? lacks() : QString()});
    };
    std::vector<Token> tokens;
    for (const QString& key : keys + QStringList("tallyState")) tokens.push_back(source.observe(&source, key, tell));
    return tokens;
}

} // namespace vela
