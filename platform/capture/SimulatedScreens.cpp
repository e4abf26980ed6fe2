#include "platform/capture/SimulatedScreens.h"

#include "platform/capture/ScreenCapturing.h"

namespace vela {

namespace {

template <typename List, typename Matches> void put(List& list, typename List::value_type entry, Matches matches) {
    const auto place = std::ranges::find_if(list, matches);
    if (place == list.end())
        list.append(std::move(entry));
    else
        *place = std::move(entry);
}

auto hasId(uint32_t id) {
    return [id](const auto& entry) { return entry.first.id == id; };
}

auto hasNumber(uint32_t number) {
    return [number](const auto& entry) { return entry.first.number == number; };
}

QImage stretched(const QImage& picture, QSize size) {
    return picture.scaled(size).convertToFormat(QImage::Format_RGB32);
}

// The fourth byte is what a display leaves there, not alpha.
PixelBufferRef grabbed(const QImage& picture, const QRect& area) {
    const auto pixels = PixelBuffer::create(area.size(), PixelFormat::BGRX);
    for (int y = 0; pixels && y < area.height(); ++y) {
        const auto* from = reinterpret_cast<const QRgb*>(picture.constScanLine(area.y() + y)) + area.x();
        std::transform(from, from + area.width(), reinterpret_cast<QRgb*>(pixels->row(y)),
                       [](QRgb pixel) { return pixel & 0xffffff; });
    }
    return pixels;
}

// Delivers the area of the picture that `current` answers, whenever that is another.
Result<void> show(CaptureRun& run, const QRect& area, const Error& missing, const std::function<QImage()>& current) {
    qint64 shown = 0;
    while (run.waitForTick()) {
        const QImage picture = current();
        if (picture.isNull()) return missing;
        if (std::exchange(shown, picture.cacheKey()) == picture.cacheKey()) continue;
        const auto inside = requestedArea(area, picture.size());
        if (!inside) return inside.error();
        run.deliver(grabbed(picture, *inside));
    }
    return {};
}

} // namespace

void SimulatedScreens::setDisplay(const DisplayInfo& display, const QImage& picture) {
    std::lock_guard lock(mutex_);
    put(displays_, {display, stretched(picture, display.frame.size())}, hasId(display.id));
}

void SimulatedScreens::setWindow(const WindowInfo& window, const QImage& picture) {
    std::lock_guard lock(mutex_);
    put(windows_, {window, stretched(picture, window.bounds.size())}, hasNumber(window.number));
}

void SimulatedScreens::removeDisplay(uint32_t id) {
    std::lock_guard lock(mutex_);
    displays_.removeIf(hasId(id));
}

void SimulatedScreens::removeWindow(uint32_t number) {
    std::lock_guard lock(mutex_);
    windows_.removeIf(hasNumber(number));
}

void SimulatedScreens::setDialog(Dialog dialog) {
    std::lock_guard lock(mutex_);
    dialog_ = dialog;
}

int SimulatedScreens::dialogsShown() const {
    std::lock_guard lock(mutex_);
    return dialogsShown_;
}

DisplayRequest SimulatedScreens::lastDisplayRequest() const {
    std::lock_guard lock(mutex_);
    return lastDisplayRequest_;
}

bool SimulatedScreens::picksInDialog() const {
    std::lock_guard lock(mutex_);
    return dialog_ != Dialog::None;
}

void SimulatedScreens::forgetChoice(const QString& choice) {
    std::lock_guard lock(mutex_);
    answers_.remove(choice);
}

bool SimulatedScreens::ask(const QString& choice) {
    std::lock_guard lock(mutex_);
    if (dialog_ == Dialog::None) return true;
    if (!answers_.contains(choice)) {
        ++dialogsShown_;
        answers_[choice] = dialog_ == Dialog::Accepted;
    }
    return answers_[choice];
}

QList<DisplayInfo> SimulatedScreens::displays() const {
    std::lock_guard lock(mutex_);
    QList<DisplayInfo> list;
    if (dialog_ == Dialog::None)
        for (auto& entry : displays_) list += entry.first;
    return list;
}

QList<WindowInfo> SimulatedScreens::windows() const {
    std::lock_guard lock(mutex_);
    QList<WindowInfo> list;
    if (dialog_ == Dialog::None)
        for (auto& entry : windows_) list += entry.first;
    return list;
}

Token SimulatedScreens::captureDisplay(DisplayRequest request, CaptureReceiver receiver) {
    std::lock_guard lock(mutex_);
    lastDisplayRequest_ = request;
    auto attempt = [this, self = shared_from_this(), request](CaptureRun& run) -> Result<void> {
        if (!ask(request.choice)) return captureRefused();
        return show(run, request.area, displayMissing(), [&] {
            std::lock_guard lock(mutex_);
            for (auto& [display, picture] : displays_)
                if (display.id == request.display || dialog_ != Dialog::None) return picture;
            return QImage();
        });
    };
    return counted(CaptureRun::start(QStringLiteral("Display"), std::move(receiver), attempt));
}

Token SimulatedScreens::captureWindow(WindowRequest request, CaptureReceiver receiver) {
    auto attempt = [this, self = shared_from_this(), request](CaptureRun& run) mutable -> Result<void> {
        if (!ask(request.choice)) return captureRefused();
        if (!picksInDialog() && !followWindow(*this, request, run)) return windowMissing();
        return show(run, {}, windowMissing(), [&] {
            std::lock_guard lock(mutex_);
            for (auto& [window, picture] : windows_)
                if (window.number == request.window.number || dialog_ != Dialog::None) return picture;
            return QImage();
        });
    };
    return counted(CaptureRun::start(QStringLiteral("Window"), std::move(receiver), attempt));
}

Token SimulatedScreens::counted(Token stream) {
    ++streams_;
    return Token([this, self = shared_from_this(), stream = std::make_shared<Token>(std::move(stream))] {
        stream->reset();
        --streams_;
    });
}

} // namespace vela
