#pragma once

#include "app/core/outputs/HYWriterOutputDestination.h"

class QScreen;

namespace vela {

class PictureWindow;

class HYFullscreenSettings : public HYWriterOutputDestinationSettings {
public:
    using HYWriterOutputDestinationSettings::HYWriterOutputDestinationSettings;

    Property<QString> screenName{this, "screenName"}; // empty: one that the user leaves free

    bool ready() const override;
    Trouble missing() const override;
    QString summary() const override;
    bool hasAudio() const override { return false; }
    QStringList keyPathsAffecting(const QString& key) const override;

protected:
    void setup() override;
    const Fields& fields() const override;

private:
    std::vector<Token> tokens_;
};

// Shows the program, or one source, on a whole screen. Escape stops it. When the screen is unplugged, or not there yet,
// the picture waits for it and covers no other.
class HYFullscreenOutputDestination : public HYWriterOutputDestination {
public:
    using HYWriterOutputDestination::HYWriterOutputDestination;

    void restoreActivity() override;
    // Whether it runs and covers the screen of that window.
    bool occludesWindow(const QWidget* window) const;
    QString errorRecoveryMessage() const override;

    void videoProviderProvidesVideoFrame(HYVideoProvider& provider, const FrameSupplier& supplier) override;

protected:
    void beginRun(bool goesOn, const Done& begun) override;
    void endRun(const Error& reason, bool goesOn, const Done& ended) override;
    bool isHeldUp() const override { return !hasScreen_; }
    Details detailsOfRun() const override { return Details::Settings; }
    Ref<HYOutputDestinationSettings> makeSettings() override;

private:
    Ref<HYFullscreenSettings> ownSettings() const;
    QScreen* chosenScreen() const;
    void openWindow(QScreen* screen);
    void waitForScreen();
    void screenDidChange();

    bool isComingBack_ = false;       // with its show
    Token screenToken_;               // while it waits for its screen
    PictureWindow* window_ = nullptr; // owned while it runs; the main thread's
    mutable std::mutex mutex_;        // for the next
    std::function<void(std::function<PixelBufferRef()>)> inlet_;
    std::atomic<bool> hasScreen_ = false;
};

// Where the window lies or, while it makes room for such an output, where it will return.
QRect usualGeometryOf(const QWidget* window);

} // namespace vela
