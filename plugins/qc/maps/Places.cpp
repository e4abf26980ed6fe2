#include "plugins/qc/maps/Places.h"

#include <QFile>
#include <QXmlStreamReader>
#include <algorithm>
#include <cmath>
#include <limits>

namespace vela {

namespace {

std::vector<Place> readPlaces() {
    std::vector<Place> places;
    QFile file("/usr/share/libgweather-4/Locations.xml");
    if (!file.open(QIODevice::ReadOnly)) return places;
    QXmlStreamReader xml(&file);
    QStringList open;
    QString country;
    Place place;
    while (!xml.atEnd()) {
        switch (xml.readNext()) {
        case QXmlStreamReader::StartElement: {
            const QString parent = open.value(open.size() - 1), element = xml.name().toString();
            const bool isName = element == u"_name" || element == u"name";
            if (element == u"city") place = {{}, country, {}};
            if ((parent == u"city" || parent == u"country") && (isName || element == u"coordinates")) {
                const QString text = xml.readElementText(QXmlStreamReader::SkipChildElements);
                if (parent == u"country") {
                    if (isName) country = text;
                } else if (isName) {
                    place.name = text;
                } else {
                    const QStringList numbers = text.split(' ');
                    place.location = {numbers.value(0).toDouble(), numbers.value(1).toDouble()};
                }
                break;
            }
            if (element == u"location" && parent == u"city") ++place.weight;
            open.append(element);
            break;
        }
        case QXmlStreamReader::Comment:
            if (!open.isEmpty() && open.last() == u"city" && xml.text().contains(u"The capital of"))
                place.weight += 100;
            break;
        case QXmlStreamReader::EndElement:
            if (!open.isEmpty()) open.removeLast();
            if (xml.name() == u"city" && !place.name.isEmpty()) places.push_back(place);
            break;
        default:
            break;
        }
    }
    std::stable_sort(places.begin(), places.end(), [](const Place& a, const Place& b) { return a.weight > b.weight; });
    return places;
}

// Without case, accents and what surrounds it.
QString plain(const QString& text) {
    QString result;
    for (const QChar letter : text.normalized(QString::NormalizationForm_KD))
        if (!letter.isMark()) result += letter;
    return result.trimmed().toCaseFolded();
}

double distance(const Location& a, const Location& b) {
    const double east = std::remainder(a.longitude - b.longitude, 360) * std::cos(b.latitude * M_PI / 180);
    return std::hypot(a.latitude - b.latitude, east);
}

} // namespace

const std::vector<Place>& allPlaces() {
    static const std::vector<Place> places = readPlaces();
    return places;
}

std::optional<Place> findPlace(const QString& text, const std::optional<Location>& around) {
    const QString name = plain(text.section(',', 0, 0)), country = plain(text.section(',', 1));
    if (name.isEmpty()) return {};
    const Place* best = nullptr;
    std::pair<bool, double> bestRank;
    for (const Place& place : allPlaces()) {
        const QString candidate = plain(place.name);
        if (!candidate.startsWith(name) || !plain(place.country).startsWith(country)) continue;
        const std::pair rank(candidate != name, around ? distance(place.location, *around) : 0.0); // whole names first
        if (best && rank >= bestRank) continue;
        best = &place;
        bestRank = rank;
    }
    return best ? std::optional(*best) : std::nullopt;
}

} // namespace vela
