#pragma once

#include "app/kinds/writers/files/FileOutputSettings.h"

namespace vela {

// When an output takes still images, and in which format.
class HYImageWriterSettings : public FileOutputSettings {
public:
    HYImageWriterSettings(const Ref<HYOutputDestinationContext>& context, const Ref<HYVideoProvider>& videoProvider)
        : FileOutputSettings(context, videoProvider, nullptr) {}

    enum Mode : unsigned { SingleShot = 0, Interval = 1 };
    enum Format : unsigned { JPEG = 0, PNG = 1 };
    Property<unsigned> recordMode{this, "recordMode", SingleShot};
    Property<double> recordInterval{this, "recordInterval", 5}; // s
    Property<unsigned> recordFormat{this, "recordFormat", PNG};
    Property<double> recordFormatQuality{this, "recordFormatQuality", 80}; // of 100
    Computed<bool> formatQualityEnabled{
        this, "formatQualityEnabled", {"recordFormat"}, [this] { return recordFormat() == JPEG; }};
    Computed<bool> recordIntervalEnabled{
        this, "recordIntervalEnabled", {"recordMode"}, [this] { return recordMode() == Interval; }};

    bool hasAudio() const override { return false; }
    QString summary() const override;
    QString extension() const override { return recordFormat() == JPEG ? "jpg" : "png"; }
    QString audioMixName() const override { return {}; }
    void addOutputDestinationSettingsParameterDescriptions(QVariantList& descriptions) const override;

protected:
    const Fields& fields() const override;
    QString defaultRecordLocation() const override;
    QString defaultFilename() const override { return HYRecordFilenameTokenizer::defaultFilenameForImages(); }

private:
    static Fields describedFields();
};

} // namespace vela
