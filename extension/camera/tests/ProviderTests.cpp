#include "extension/camera/HYExtensionProvider.h"
#include "platform/threads/HostClock.h"

#include <gtest/gtest.h>

namespace vela {
namespace {

const QString a = "3F2504E0-4F89-11D3-9A0C-0305E82C3301", b = "3F2504E0-4F89-11D3-9A0C-0305E82C3302";

QString record(const QString& id, const QString& rest = R"("pixelWidth": 64, "pixelHeight": 36, "frameRate": 5)") {
    return QStringLiteral(R"({"id": "%1", "displayName": "Program", %2})").arg(id, rest);
}

TEST(ExtensionProvider, KeepsWhatTheApplicationNames) {
    using namespace CameraProperty;
    const struct {
        QString property, value;
        QStringList cameras;
        bool keepsAlive;
    } cases[] = {
        {keep, "[" + record(b) + "," + record(b) + "]", {b}, true},
        {keep, "[]", {}, true},
        {keep, "[" + record(b) + R"(, {"id": 1}])", {a}, false},
        {keep, "{}", {a}, false},
        {add, record(b), {a, b}, true},
        {add, record(a), {a}, true},
        {add, record(b, R"("pixelWidth": 64, "pixelHeight": 36)"), {a}, false},
        {add, record(b, R"("pixelWidth": 64.5, "pixelHeight": 36, "frameRate": 5)"), {a}, false},
        {add, record(b, R"("pixelWidth": 64, "pixelHeight": 36, "frameRate": 0)"), {a}, true},
        {CameraProperty::remove, a, {}, true},
        {CameraProperty::remove, b, {a}, true},
        {crash, "please", {a}, false},
    };
    for (const auto& [property, value, cameras, keepsAlive] : cases) {
        HYExtensionProvider provider;
        provider.setProperty(add, record(a));
        const double between = hostSeconds();
        EXPECT_EQ(provider.setProperty(property, value), "");
        EXPECT_EQ(provider.cameraIDs(), cameras) << qPrintable(value);
        provider.checkKeepAlive(between + HYExtensionProvider::timerInterval);
        EXPECT_EQ(provider.cameraIDs(), keepsAlive ? cameras : QStringList()) << qPrintable(value);
    }
}

} // namespace
} // namespace vela
