#pragma once

#include "app/kinds/network/AddressedSource.h"

namespace vela {

// Shows what an `ffmpeg` process makes of the user's arguments. These can read and write the user's files, so they run
// only once the user has typed or allowed them on this machine.
class HYFFmpegSource : public AddressedSource {
public:
    using AddressedSource::AddressedSource;

    // By the user default "FFmpegExecutablePath": the program, or its folder. Without it, by the search path.
    static QString executablePath();
    static bool isFFmpegInstalled() { return !executablePath().isEmpty(); }

    Property<QString> ffmpegArguments{this, "ffmpegArguments", {}, &HYFFmpegSource::admitArguments};
    static const Fields fields;

    QString summaryLine() const override;
    Result<void> validateValueForKey(const QString& key, QVariant& value) override;

protected:
    void setup() override;
    Reach reach() const override;
    Result<Attempt> attempt() const override;
    QStringList connectionKeys() const override { return {"ffmpegArguments"}; }
    const Property<QString>& address() const override { return ffmpegArguments; }

private:
    QString admitArguments(QString arguments);
};

} // namespace vela
