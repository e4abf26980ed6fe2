#include "platform/composition/PlugIn.h"
#include "platform/composition/WorkerResult.h"
#include "platform/threads/Queue.h"
#include "plugins/qc/maps/Places.h"

namespace vela {

// Finds the place that a text means, beside the rendering.
class QCNMFindLocationPlugIn : public Patch {
public:
    QCNMFindLocationPlugIn() : Patch(TimeMode::Idle) {}
    ~QCNMFindLocationPlugIn() override { result_->cancel(); }

private:
    Input<QString> inputLocation{this, "inputLocation", "Munich", {.name = "Location"}};
    Input<double> inputCenterLatitude{this, "inputCenterLatitude", 48.1351, {.name = "Center Latitude"}},
        inputCenterLongitude{this, "inputCenterLongitude", 11.582, {.name = "Center Longitude"}},
        inputLatitudeSpan{this, "inputLatitudeSpan", 0.3, {.name = "Latitude Span"}},
        inputLongitudeSpan{this, "inputLongitudeSpan", 0.3, {.name = "Longitude Span"}};
    Output<QString> outputName{this, "outputName", {.name = "Name"}};
    Output<double> outputLatitude{this, "outputLatitude", {.name = "Latitude"}},
        outputLongitude{this, "outputLongitude", {.name = "Longitude"}},
        outputRadius{this, "outputRadius", {.name = "Radius", .help = "In degrees; 0 when it is not known"}};
    Output<bool> outputDoneSignal{this, "outputDoneSignal", {.name = "Done"}};
    Output<QString> outputError{this, "outputError", {.name = "Error"}};

    void disableExecution() override {
        isPending_ = isPending_ || isSearching_;
        result_->cancel();
    }
    void stopExecution() override { result_->cancel(); }

    bool execute(const Execution& frame) override {
        if (haveInputsChanged()) {
            for (auto* text : {&outputName, &outputError}) *text = QString();
            for (auto* number : {&outputLatitude, &outputLongitude, &outputRadius}) *number = 0;
            isPending_ = true;
        }
        if (std::exchange(isPending_, false)) search();
        const auto answer = result_->collect(outputDoneSignal);
        if (!answer) return true;
        isSearching_ = false;
        // A search that finds nothing is done as well: the name is then empty.
        outputDoneSignal = true;
        if (*answer) found_ = (*answer)->location;
        outputName = *answer ? (*answer)->name : QString();
        outputLatitude = found_.latitude;
        outputLongitude = found_.longitude;
        if (*answer) return true;
        outputError = answer->error().localizedDescription();
        frame.logMessage(QStringLiteral("NM Find Location error: %1").arg(outputError()));
        return true;
    }

    void search() {
        std::optional<Location> around;
        if (inputCenterLatitude != 0 || inputCenterLongitude != 0 || inputLatitudeSpan != 0 || inputLongitudeSpan != 0)
            around = Location{inputCenterLatitude, inputCenterLongitude};
        isSearching_ = true;
        Queue::global().async([result = result_, number = result_->begin(), text = inputLocation(), around] {
            if (const auto place = findPlace(text, around))
                result->finish(number, *place);
            else
                result->finish(number, Error::describing("Map Find Location", -1, "No search result found"));
        });
    }

    const std::shared_ptr<WorkerResult<Place>> result_ = std::make_shared<WorkerResult<Place>>();
    Location found_; // the last place, which stays after a search in vain
    bool isPending_ = false, isSearching_ = false;
};

VELA_PLUGIN(QCNMFindLocationPlugIn, {"NM Find Location", "Find a global location by a search test asynchronously."})

} // namespace vela
