#include "libs/networking/NMFeedParameterController.h"
#include "platform/data/UserDefaults.h"

#include <gtest/gtest.h>

using namespace vela;

namespace {

std::string list(const QVariantList& parameters, const char* field = "key") {
    QStringList result;
    for (auto& parameter : parameters) result += parameter.toMap().value(field).toString();
    return result.join(' ').toStdString();
}

} // namespace

TEST(FeedParameters, WithoutConsentNothingTellsOfTheMachine) {
    auto& defaults = UserDefaults::standard();
    defaults.setValue("AppleLanguages", QVariantList{"fr", "en"});
    defaults.setValue("SoftwareUpdateBetaVersion", true);
    auto parameters = NMFeedParameterController::feedParameters(false);
    EXPECT_EQ(list(parameters), "appName appVersion lang versionString locale feedtype");
    EXPECT_EQ(parameters.value(2).toMap().value("value"), "fr");
    EXPECT_EQ(parameters.last().toMap().value("value"), 2);
    EXPECT_EQ(parameters.last().toMap().value("displayValue"), "Beta release");
    EXPECT_EQ(parameters.last().toMap().keys().size(), NMFeedParameterController::profileDictKeys().size());

    defaults.remove("AppleLanguages");
    defaults.remove("SoftwareUpdateBetaVersion");
    EXPECT_EQ(NMFeedParameterController::feedTypeDescription().value("value"), 1);
    EXPECT_TRUE(
        list(NMFeedParameterController::feedParameters(true)).starts_with("versionString locale feedtype qtVersion"));
}

TEST(FeedParameters, DescribeTheMachineWithoutItsSerialNumber) {
    auto profile = [](const char* serial) {
        const QVariantList displays{QVariantMap{{"_name", "A"}, {"spdisplays_resolution", "1920 x 1080"}},
                                    QVariantMap{{"_name", "B"}, {"spdisplays_resolution", "800 x 600"}}};
        return QVariantList{
            QVariantMap{{"_dataType", "SPHardwareDataType"},
                        {"_items", QVariantList{QVariantMap{{"serial_number", serial}, {"number_processors", 8}}}}},
            QVariantMap{{"_dataType", "SPDisplaysDataType"},
                        {"_items", QVariantList{QVariantMap{{"sppci_model", "X"}, {"spdisplays_vram", "8 GB"}},
                                                QVariantMap{{"sppci_model", "Y"}, {"spdisplays_ndrvs", displays}}}}}};
    };
    auto parameters = NMFeedParameterController::parametersOfProfile(profile("C02"));
    EXPECT_EQ(list(parameters), "qtVersion ID totalCores gpu0Model gpu0VRAM gpu1Model gpu1Display0 gpu1Display0Res "
                                "gpu1Display1 gpu1Display1Res");
    EXPECT_NE(list(parameters, "displayKey").find("Display 1 Resolution Display 2"), std::string::npos);
    EXPECT_EQ(list(parameters, "value").find("C02"), std::string::npos);
    EXPECT_NE(parameters, NMFeedParameterController::parametersOfProfile(profile("C03")));
    EXPECT_EQ(list(NMFeedParameterController::parametersOfProfile({})), "qtVersion");
}

TEST(FeedParameters, WhirlpoolGivesThePublishedDigests) {
    EXPECT_EQ(whirlpoolHash(""), "19FA61D75522A4669B44E39C1D2E1726C530232130D407F89AFEE0964997F7A7"
                                 "3E83BE698B288FEBCF88E3E03C4F0757EA8964E59B63D93708B138CC42A66EB3");
    EXPECT_EQ(whirlpoolHash("abc"), "4E2448A4C6F486BB16B6562C73B4020BF3043E3A731BCE721AE1B303D97E6D4C"
                                    "7181EEBDB6C57E277D0E34957114CBD6C797FC9D95D8B582D225292076D4EEF5");
}
