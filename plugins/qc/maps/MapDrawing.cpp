#include "plugins/qc/maps/MapDrawing.h"

#include "platform/data/UserDefaults.h"
#include "platform/graphics/Canvas.h"
#include "platform/graphics/PictureFile.h"
#include "platform/net/HttpClient.h"
#include "plugins/qc/maps/Coastlines.h"
#include "plugins/qc/maps/Places.h"

#include <algorithm>
#include <cmath>
#include <future>

namespace vela {

namespace {

struct Colors {
    QColor water, land, shore, border, river, text, halo;
};

Colors colorsFor(const MapRequest& request) {
    const bool isMuted = request.type == MapType::MutedStandard;
    if (request.isDark)
        return {QColor(isMuted ? "#23262b" : "#1b2a3a"),
                QColor(isMuted ? "#3a3d42" : "#39424a"),
                QColor("#56646f"),
                QColor("#8a94a0"),
                QColor("#26394c"),
                QColor("#e6eaee"),
                QColor("#20262c")};
    return {QColor(isMuted ? "#d4dadd" : "#a9d0e6"),
            QColor(isMuted ? "#f2f2f0" : "#f4f1e6"),
            QColor("#8fb2c4"),
            QColor("#a08f8a"),
            QColor(isMuted ? "#d4dadd" : "#a9d0e6"),
            QColor("#333a40"),
            QColor("#ffffff")};
}

// The towns, each where there is room for its name.
void drawPlaces(Canvas& canvas, const MapRequest& request, const Colors& colors,
                const std::function<QPointF(const Location&)>& toPicture) {
    const double unit = request.size.height() / 1080.0;
    const double room = (request.showsPointsOfInterest ? 90 : 200) * unit;
    const QRectF frame(QPointF(), QSizeF(request.size));
    const double west = locationOfMapPoint(request.area.topLeft()).longitude;
    std::vector<QRectF> taken;
    for (const Place& place : allPlaces()) {
        // The map may reach beyond the date line.
        const double toEast = std::remainder(place.location.longitude - west - 180, 360) + 180;
        const QPointF point = toPicture({place.location.latitude, west + toEast});
        if (!frame.adjusted(10, 20, -10, -20).contains(point)) continue;
        Text name{.string = place.name,
                  .size = std::max(9.0, 24 * unit),
                  .weight = 500,
                  .color = colors.text,
                  .outlineWidth = std::max(1.0, 2.5 * unit),
                  .outlineColor = colors.halo};
        const QRectF box(point + QPointF(9 * unit, -name.layoutSize().height() / 2), name.layoutSize());
        const double around = place.weight >= 100 ? room / 8 : room / 2; // capitals may stand close
        const QRectF needed = box.adjusted(-around, -around / 2, around, around / 2);
        if (std::any_of(taken.begin(), taken.end(), [&](const QRectF& other) { return other.intersects(needed); }))
            continue;
        taken.push_back(box);
        QPainterPath dot;
        dot.addEllipse(point, 4 * unit, 4 * unit);
        canvas.fill(dot, colors.text);
        canvas.drawText(name, box);
    }
}

Image drawShores(const MapRequest& request) {
    const Colors colors = colorsFor(request);
    const double scale = request.size.width() / request.area.width();
    const auto toPicture = [&](const Location& location) {
        return (mapPoint(location) - request.area.topLeft()) * scale;
    };
    const Location northWest = locationOfMapPoint(request.area.topLeft());
    const Location southEast = locationOfMapPoint(request.area.bottomRight());
    const Coastlines::Area area{northWest.longitude, southEast.longitude, southEast.latitude, northWest.latitude};
    const bool isClose = area.east - area.west < 40;
    const double unit = request.size.height() / 1080.0;

    Canvas canvas(request.size);
    canvas.clear(colors.water);
    if (const auto* shores = Coastlines::shores(isClose)) {
        canvas.fill(shores->land(area, toPicture), colors.land);
        canvas.stroke(shores->lines(area, toPicture), QPen(colors.shore, 1.5 * unit));
    }
    if (const auto* rivers = Coastlines::rivers(); rivers && isClose)
        canvas.stroke(rivers->lines(area, toPicture), QPen(colors.river, 2 * unit));
    if (const auto* borders = Coastlines::borders())
        canvas.stroke(borders->lines(area, toPicture), QPen(colors.border, 2 * unit, Qt::DashLine));
    drawPlaces(canvas, request, colors, toPicture);
    return Image(canvas.finish());
}

// Waits for the answer, but only for a moment once nobody wants the map any more: the server may hang.
Result<HttpAnswer> loadTile(const QString& address, const std::function<bool()>& isWanted) {
    auto answer = std::make_shared<std::promise<Result<HttpAnswer>>>();
    auto coming = answer->get_future();
    const HttpTask task = sendRequest({.url = QUrl(address), .timeout = Seconds(15), .sizeLimit = 5'000'000},
                                      Queue::global(), [answer](const auto& result) { answer->set_value(result); });
    while (coming.wait_for(std::chrono::milliseconds(500)) != std::future_status::ready)
        if (!isWanted()) task.cancel();
    return coming.get();
}

Result<Image> drawTiles(const MapRequest& request, const QString& address, const std::function<bool()>& isWanted) {
    constexpr int tileSide = 256, furthestZoom = 19;
    const double pointsPerPixel = request.area.width() / request.size.width();
    const int zoom = std::clamp(int(std::lround(std::log2(mapSide / tileSide / pointsPerPixel))), 0, furthestZoom);
    const int count = 1 << zoom;
    const double side = mapSide / count, scale = request.size.width() / request.area.width();
    Canvas canvas(request.size);
    for (int y = std::max(0, int(request.area.top() / side));
         y <= std::min(count - 1, int(request.area.bottom() / side)); ++y) {
        for (int x = int(std::floor(request.area.left() / side)); x <= int(std::floor(request.area.right() / side));
             ++x) {
            if (!isWanted()) return Error(UrlErrorDomain, UrlErrorCancelled);
            QString tile = address;
            tile.replace("{z}", QString::number(zoom)).replace("{y}", QString::number(y));
            tile.replace("{x}", QString::number((x % count + count) % count));
            const auto answer = loadTile(tile, isWanted);
            if (!answer) return answer.error();
            const QImage picture = strangersPicture(answer->body);
            if (picture.isNull()) return Error(UrlErrorDomain, UrlErrorBadServerResponse);
            canvas.drawImage(Image(picture), QRectF((QPointF(x, y) * side - request.area.topLeft()) * scale,
                                                    QSizeF(side, side) * scale));
        }
    }
    return Image(canvas.finish());
}

} // namespace

Result<Image> drawMap(const MapRequest& request, const std::function<bool()>& isWanted) {
    const QString tiles = UserDefaults::standard().stringValue("NMMapTileURL");
    if (!tiles.isEmpty()) return drawTiles(request, tiles, isWanted);
    if (request.type == MapType::Satellite || request.type == MapType::Hybrid)
        return Error::describing("com.nemba.map", -1, "Satellite maps need the address of a map service.");
    return drawShores(request);
}

} // namespace vela
