#include "platform/composition/PlugIn.h"
#include "platform/composition/WorkerResult.h"
#include "platform/threads/Queue.h"
#include "plugins/qc/maps/MapDrawing.h"
#include "plugins/qc/maps/MapProjection.h"

namespace vela {

namespace {

struct Map {
    Image image;
    QRectF area;
};

// The region in the middle of an area with the picture's proportions that holds all of it.
QRectF areaAround(const QPointF& northWest, const QPointF& southEast, double aspect) {
    const QPointF region = southEast - northWest;
    const bool isWide = region.x() / aspect > region.y();
    const QSizeF size = isWide ? QSizeF(region.x(), region.x() / aspect) : QSizeF(region.y() * aspect, region.y());
    QRectF area({}, size);
    area.moveCenter((northWest + southEast) / 2);
    return area;
}

} // namespace

// Draws a map of a region, beside the rendering.
class QCNMMapImagePlugIn : public Patch {
public:
    QCNMMapImagePlugIn() : Patch(TimeMode::Idle) {}
    ~QCNMMapImagePlugIn() override { cancel(); }

private:
    Input<int> inputImageWidth{this, "inputImageWidth", 1920, {.name = "Image Width", .minimum = 1}},
        inputImageHeight{this, "inputImageHeight", 1080, {.name = "Image Height", .minimum = 1}};
    Input<double> inputCenterLatitude{this, "inputCenterLatitude", 48.1351, {.name = "Center Latitude"}},
        inputCenterLongitude{this, "inputCenterLongitude", 11.582, {.name = "Center Longitude"}},
        inputLatitudeSpan{this, "inputLatitudeSpan", 0.3, {.name = "Latitude Span"}},
        inputLongitudeSpan{this, "inputLongitudeSpan", 0.3, {.name = "Longitude Span"}};
    Input<int> inputMapType{this,
                            "inputMapType",
                            0,
                            {.name = "Map Type",
                             .minimum = 0,
                             .maximum = 3,
                             .menuItems = {"Standard", "Satellite", "Hybrid", "Muted Standard"}}},
        inputAppearance{this,
                        "inputAppearance",
                        0,
                        {.name = "Appearance", .minimum = 0, .maximum = 1, .menuItems = {"Light", "Dark"}}};
    Input<bool> inputPointsOfInterest{this, "inputPointsOfInterest", false, {.name = "Points Of Interest"}},
        inputShowBuildings{this, "inputShowBuildings", false, {.name = "Show Buildings"}};
    Output<Image> outputImage{this, "outputImage", {.name = "Image"}};
    Output<double> outputLongitudeLeft{this, "outputLongitudeLeft", {.name = "Longitude Left"}},
        outputLongitudeRight{this, "outputLongitudeRight", {.name = "Longitude Right"}},
        outputLatitudeTop{this, "outputLatitudeTop", {.name = "Latitude Top"}},
        outputLatitudeBottom{this, "outputLatitudeBottom", {.name = "Latitude Bottom"}},
        outputMapLeft{this, "outputMapLeft", {.name = "Map Left"}},
        outputMapRight{this, "outputMapRight", {.name = "Map Right"}},
        outputMapTop{this, "outputMapTop", {.name = "Map Top"}},
        outputMapBottom{this, "outputMapBottom", {.name = "Map Bottom"}};
    Output<bool> outputDoneSignal{this, "outputDoneSignal", {.name = "Done"}};
    Output<QString> outputError{this, "outputError", {.name = "Error"}};

    void disableExecution() override {
        // What was under way starts anew when the layer comes back.
        isPending_ = isPending_ || isDrawing_;
        cancel();
    }
    void stopExecution() override { cancel(); }

    bool execute(const Execution& frame) override {
        if (haveInputsChanged()) {
            outputImage = Image();
            cancel();
            isPending_ = (inputCenterLatitude != 0 && inputCenterLongitude != 0) ||
                         (inputLatitudeSpan != 0 && inputLongitudeSpan != 0);
        }
        if (std::exchange(isPending_, false)) start();
        const auto answer = result_->collect(outputDoneSignal);
        if (!answer) return true;
        isDrawing_ = false;
        if (*answer) {
            show(**answer);
        } else {
            outputError = answer->error().localizedDescription();
            frame.logMessage(QStringLiteral("NM Map Image error: %1").arg(outputError()));
        }
        return true;
    }

    void start() {
        outputError = QString();
        const double latitude = inputCenterLatitude, longitude = inputCenterLongitude;
        const double toNorth = inputLatitudeSpan / 2, toEast = std::clamp(inputLongitudeSpan / 2, -180.0, 180.0);
        const QSize size(std::clamp(inputImageWidth(), 1, 8192), std::clamp(inputImageHeight(), 1, 8192));
        const MapRequest request{
            areaAround(mapPoint({latitude + toNorth, longitude - toEast}),
                       mapPoint({latitude - toNorth, longitude + toEast}), double(size.width()) / size.height()),
            size, MapType(std::clamp(inputMapType(), 0, 3)), inputAppearance != 0, inputPointsOfInterest};
        const int number = result_->begin();
        // Asked this way round, as no comparison holds for what is not a number.
        const bool isOnEarth = std::abs(latitude) <= 90 && std::abs(longitude) <= 180;
        if (!isOnEarth || !(request.area.width() > 0) || !(request.area.height() > 0))
            return result_->finish(number, Error::describing("com.nemba.map", -2, "There is no such region."));
        isDrawing_ = true;
        queue_.async([result = result_, number, request] {
            if (!result->isCurrent(number)) return; // changed again while another one was drawn
            auto image = drawMap(request, [&] { return result->isCurrent(number); });
            if (image)
                result->finish(number, Map{*image, request.area});
            else
                result->finish(number, image.error());
        });
    }

    void show(const Map& map) {
        outputImage = map.image;
        const Location northWest = locationOfMapPoint(map.area.topLeft());
        const Location southEast = locationOfMapPoint(map.area.bottomRight());
        outputLongitudeLeft = northWest.longitude;
        outputLatitudeTop = northWest.latitude;
        outputLongitudeRight = southEast.longitude;
        outputLatitudeBottom = southEast.latitude;
        outputMapLeft = map.area.left();
        outputMapRight = map.area.right();
        outputMapTop = map.area.top();
        outputMapBottom = map.area.bottom();
    }

    void cancel() {
        result_->cancel();
        isDrawing_ = false;
    }

    const std::shared_ptr<WorkerResult<Map>> result_ = std::make_shared<WorkerResult<Map>>();
    const Queue queue_{"QCNMMapImage", Queue::Serial, Queue::Quality::Utility}; // one map at a time
    bool isPending_ = false, isDrawing_ = false;
};

VELA_PLUGIN(QCNMMapImagePlugIn, {"NM Map Image", "Generates a map image asynchronously."})

} // namespace vela
