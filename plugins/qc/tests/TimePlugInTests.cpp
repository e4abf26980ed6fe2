#include "platform/composition/CompositionRenderer.h"
#include "platform/composition/PlugInHost.h"
#include "platform/data/PropertyList.h"
#include "platform/testing/Testing.h"
#include "platform/threads/Log.h"

#include <cmath>
#include <cstdarg>
#include <gtest/gtest.h>
#include <syslog.h>

using namespace vela;

static std::atomic<int> linesInSystemLog;

// Stands in for that of the system, and counts the lines of interpolations.
extern "C" void syslog(int, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    linesInSystemLog += QByteArray(va_arg(arguments, const char*)).contains("Interpolation");
    va_end(arguments);
}

namespace {

class TimePlugIns : public ::testing::Test {
protected:
    static void SetUpTestSuite() {
        for (const char* name : {"QCNMTimeLine", "QCNMInterpolation"})
            ASSERT_TRUE(PlugInHost::shared().load(Bundle::main().plugInsPath() + '/' + name + ".plugin"));
    }
};

// One patch whose output is published as "value".
CompositionRef compositionWith(QVariantMap patch, const QString& port) {
    patch.insert("key", "patch");
    const QVariantMap state{
        {"nodes", QVariantList{patch}},
        {"publishedOutputPorts", QVariantList{QVariantMap{{"node", "patch"}, {"port", port}, {"key", "value"}}}}};
    const auto data = writePropertyList(QVariantMap{{"rootPatch", QVariantMap{{"class", "Macro"}, {"state", state}}}});
    return data ? Composition::fromData(*data) : nullptr;
}

double valueAt(CompositionRenderer& renderer, double time) {
    renderer.renderImage({16, 9}, time);
    return renderer.valueForOutputKey("value").toDouble();
}

QVariantMap timeValue(double time, double value) {
    return {{"time", time}, {"value", value}};
}

} // namespace

// The file's own patch class, and what becomes of it on newer systems, in every form that the curves are found in.
TEST_F(TimePlugIns, TimeLinesPlayTheStoredCurves) {
    const QVariantList curves{
        QVariantMap{{"keyFrames", QVariantList{QVariantMap{{"kf", timeValue(0, 0)}},
                                               QVariantMap{{"kf", timeValue(1, 10)}, {"fixedControls", true}}}}},
        QVariantMap{{"keyFrames", QVariantList{QVariantMap{{"kf", timeValue(1, 5)}, {"rc", timeValue(0.5, 0)}},
                                               QVariantMap{{"kf", timeValue(2, 7)}, {"lc", timeValue(-0.5, 0)}}}}},
        QVariantMap()};
    const QVariantMap wrapped{{"timeLines", curves}};
    const QVariantMap plugIn{{"class", "QCPlugInPatch"}, {"identifier", "QCNMTimeLinePlugIn"}};
    const auto with = [](QVariantMap patch, const QVariantMap& state) {
        patch.insert("state", state);
        return patch;
    };
    const QVariantMap patches[] = {
        with({{"class", "QCTimeLine"}}, {{"timeLines", wrapped}}),
        with({{"class", "QCTimeLine"}}, {{"timeLines", curves}}),
        with(plugIn, {{"timeLines", wrapped}, {"plugInState", wrapped}}),
        with(plugIn, {{"timeLines", curves}}),
    };
    for (const QVariantMap& patch : patches) {
        CompositionRenderer first(compositionWith(patch, "output_1")), second(compositionWith(patch, "output_2")),
            third(compositionWith(patch, "output_3"));
        EXPECT_DOUBLE_EQ(valueAt(first, 0.5), 4.992675783578306);
        EXPECT_NEAR(valueAt(first, 0.25), 2.504068154376, 1e-12);
        EXPECT_EQ(valueAt(first, 1), 10);
        EXPECT_EQ(valueAt(first, 7), 10);
        EXPECT_EQ(valueAt(second, 0), 5);
        EXPECT_NEAR(valueAt(second, 1.5), 6, 0.01);
        EXPECT_LT(valueAt(second, 1.1), 5.05) << "the controls hold it back";
        EXPECT_EQ(valueAt(third, 1), 0);
    }
}

TEST_F(TimePlugIns, InterpolationsFollowModeAndCurve) {
    const struct {
        int repeat, curve;
        double time, expected;
    } cases[] = {
        {0, 0, 1, 5},
        {0, 0, 3, 10},
        {1, 0, 5, 5},
        {2, 0, 3, 5},
        {2, 0, 4, 0},
        {3, 0, 3, 5},
        {3, 0, 4.5, 0},
        {9, 0, 1, 5},
        {9, 0, 8, 10},
        {0, 1, 1, 2.5},
        {0, 2, 1, 7.5},
        {0, 3, 0.5, 1.25},
        {0, 3, 1.5, 8.75},
        {0, 4, 1, 1.25},
        {0, 5, 1, 8.75},
        {0, 6, 0.5, 0.625},
        {0, 6, 1.5, 9.375},
        {0, 7, 1, 0.3125},
        {0, 8, 1, 9.6875},
        {0, 9, 0.5, 0.15625},
        {0, 9, 1.5, 9.84375},
        {0, 10, 1, 10 * (1 - M_SQRT1_2)},
        {0, 11, 1, 10 * M_SQRT1_2},
        {0, 12, 0.5, 10 * (1 - M_SQRT1_2) / 2},
        {0, 13, 1, 0},
        {0, 13, 2, 10},
    };
    for (const auto& [repeat, curve, time, expected] : cases) {
        QVariantMap states;
        for (const auto& [key, value] : {std::pair<const char*, double>("inputDuration", 2),
                                         {"inputValue2", 10},
                                         {"inputRepeat", repeat},
                                         {"inputInterpolation", curve}})
            states.insert(key, QVariantMap{{"value", value}});
        const QVariantMap older{{"class", "QCInterpolation"}, {"state", QVariantMap{{"ivarInputPortStates", states}}}};
        const QVariantMap newer{
            {"class", "QCPlugInPatch"},
            {"identifier", "QCNMInterpolationPlugIn"},
            {"state", QVariantMap{{"ivarInputPortStates", states}, {"customInputPortStates", states}}}};
        for (const QVariantMap& patch : {older, newer}) {
            CompositionRenderer renderer(compositionWith(patch, "outputValue"));
            EXPECT_NEAR(valueAt(renderer, time), expected, 1e-6)
                << "mode " << repeat << " curve " << curve << " at " << time;
        }
    }
}

TEST_F(TimePlugIns, ItsOwnTimeWins) {
    const QVariantMap states{{"_time", QVariantMap{{"value", 0.25}}}};
    const QVariantMap patch{{"class", "QCPlugInPatch"},
                            {"identifier", "QCNMInterpolationPlugIn"},
                            {"state", QVariantMap{{"customInputPortStates", states}}}};
    CompositionRenderer renderer(compositionWith(patch, "outputValue"));
    EXPECT_EQ(valueAt(renderer, 0.9), 0.25);
    QVariantMap text = patch;
    text["state"] = QVariantMap{{"customInputPortStates", QVariantMap{{"_time", QVariantMap{{"value", "soon"}}}}}};
    CompositionRenderer host(compositionWith(text, "outputValue"));
    EXPECT_FLOAT_EQ(float(valueAt(host, 0.9)), 0.9f);
}

// There is one for each patch and frame.
TEST_F(TimePlugIns, LinesForTheSystemsLogAreWrittenOnlyWhenAskedFor) {
    CompositionRenderer renderer(
        compositionWith({{"class", "QCPlugInPatch"}, {"identifier", "QCNMInterpolationPlugIn"}}, "outputValue"));
    const int before = linesInSystemLog;
    valueAt(renderer, 0);
    const int64_t level = std::exchange(sDomainLevel[LogCompositions], 3);
    valueAt(renderer, 1);
    sDomainLevel[LogCompositions] = level;
    EXPECT_TRUE(vela::testing::spinUntil([&] { return linesInSystemLog > before; }));
    EXPECT_EQ(linesInSystemLog, before + 1);
}
