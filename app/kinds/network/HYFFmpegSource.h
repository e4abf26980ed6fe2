#pragma once

#include "app/core/show/Reach.h"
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
    Computed<bool> needsAgreement{
        this, "needsAgreement", {"ffmpegArguments", "agreements"}, [this] { return reach().isHeldBack(); }};
    // For the user alone.
    void agreeToArguments();
    static const Fields fields;

    void cleanup() override;
    QString summaryLine() const override;
    Result<void> validateValueForKey(const QString& key, QVariant& value) override;

protected:
    void setup() override;
    Result<Attempt> attempt() const override;
    QStringList connectionKeys() const override { return {"ffmpegArguments", "agreements"}; }
    const Property<QString>& address() const override { return ffmpegArguments; }

private:
    QString admitArguments(QString arguments);
    Reach reach() const;

    Property<int> agreements_{this, "agreements"}; // counts them
    Token agreementToken_;
};

} // namespace vela
