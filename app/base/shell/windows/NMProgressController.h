#pragma once

#include "platform/ui/WindowController.h"

class QLabel;
class QProgressBar;
class QPushButton;

namespace vela {

// The one window that tells how far something is for which the user waits. From any thread, except for `begin…`, which
// the main thread calls.
class NMProgressController : public WindowController {
public:
    static NMProgressController& sharedController();

    // On that window, which waits for it, when it is visible; else as below, without the title.
    void beginProgressSheet(const QString& title, const QString& text, double initialValue, QWidget* forWindow);
    // As a window of its own, which holds up no other and leaves the keyboard where it is. Called again before the end
    // it only changes texts and value.
    void beginProgress(const QString& title, const QString& text, double initialValue);
    // Offers a button "Cancel" until the end.
    void letCancel(std::function<void()> cancel);
    void endProgress();

    void incrementProgress() { incrementProgressByValue(1); }
    // Stays between 0 and the maximum.
    void incrementProgressByValue(double amount);
    void incrementProgressWithText(const QString& text); // a null text leaves the one before
    void updateProgressText(const QString& text);
    double progress() const { return value_; }
    void setProgress(double value);
    double maximumProgress() const { return maximum_; } // 100 at first
    void setMaximumProgress(double maximum);

protected:
    QWidget* loadWindow() override;
    bool windowShouldClose() override;

private:
    void setup(const QString& title, const QString& text, double value, bool showsTitle);
    void showByItself();
    void showNow();
    QLabel *titleTextField_ = nullptr, *progressTextField_ = nullptr;
    QProgressBar* progressBar_ = nullptr;
    QPushButton* cancelButton_ = nullptr;
    std::function<void()> cancel_;
    bool isEnding_ = false;
    std::atomic<double> value_ = 0, maximum_ = 100; // set by the main thread
};

} // namespace vela
