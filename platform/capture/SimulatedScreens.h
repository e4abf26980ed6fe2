#pragma once

#include "platform/capture/Screens.h"

namespace vela {

// A desktop for tests: its displays and windows show the pictures that it is given. There is no cursor.
class SimulatedScreens : public Screens {
public:
    // Adds it, or changes the one of that id or number. The picture is stretched to its size.
    void setDisplay(const DisplayInfo& display, const QImage& picture);
    void setWindow(const WindowInfo& window, const QImage& picture);
    void removeDisplay(uint32_t id);
    void removeWindow(uint32_t number);

    // With a dialog the lists are hidden, and the user picks the first display or window, or refuses.
    enum class Dialog { None, Accepted, Refused };
    void setDialog(Dialog dialog);
    int dialogsShown() const;
    // Streams whose token is alive, and what the latest one for a display asked for.
    int streamCount() const { return streams_; }
    DisplayRequest lastDisplayRequest() const;

    bool picksInDialog() const override;
    void forgetChoice(const QString& choice) override;
    QList<DisplayInfo> displays() const override;
    QList<WindowInfo> windows() const override;
    Token captureDisplay(DisplayRequest request, CaptureReceiver receiver) override;
    Token captureWindow(WindowRequest request, CaptureReceiver receiver) override;

private:
    template <typename Info> using Shown = QList<std::pair<Info, QImage>>;
    // Whether the choice is granted.
    bool ask(const QString& choice);
    Token counted(Token stream);

    mutable std::mutex mutex_;
    Shown<DisplayInfo> displays_;
    Shown<WindowInfo> windows_;
    Dialog dialog_ = Dialog::None;
    QMap<QString, bool> answers_;
    int dialogsShown_ = 0;
    DisplayRequest lastDisplayRequest_;
    std::atomic<int> streams_ = 0;
};

} // namespace vela
