#include "platform/composition/PatchRegistry.h"

namespace vela {
namespace {

class StoredPicture : public Patch {
public:
    Output<Image> image{this, "image"};

    QStringList plugInKeys() const override { return {QStringLiteral("data")}; }
    void setSerializedValue(const QVariant& value, const QString&) override {
        image = portValue<Image>(value).value_or(Image());
    }
    bool execute(const Execution&) override { return true; }
};

const bool registered =
    PatchRegistry::add<StoredPicture>({"StoredPicture", "Picture",
                                       "A picture that the composition brings along. \"data\" holds the bytes of an "
                                       "image file; {\"file\": \"logo.png\"} takes "
                                       "them from a file beside the JSON.",
                                       R"("sign": {"class": "StoredPicture", "data": {"file": "sign.png"}})"});

} // namespace
} // namespace vela
