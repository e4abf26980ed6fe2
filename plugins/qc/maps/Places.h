#pragma once

#include "plugins/qc/maps/MapProjection.h"

#include <QString>
#include <optional>
#include <vector>

namespace vela {

struct Place {
    QString name, country;
    Location location;
    int weight = 0; // how much it matters: most for capitals, then by the number of its weather stations
};

// The towns of the installed list of places, the weighty ones first. Read at the first use; safe from any thread.
const std::vector<Place>& allPlaces();

// The town that a text means: by its beginning, without regard to case and accents. "Paris, France" names the country,
// too. Of several, the one nearest to `around`, when given, else the first.
std::optional<Place> findPlace(const QString& text, const std::optional<Location>& around = {});

} // namespace vela
