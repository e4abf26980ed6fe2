#pragma once

#include "app/base/keys/NMHotkey.h"

#include <QWidget>
#include <functional>

namespace vela {

// Shows a hot key and records another: a click, Space or Return begins, the next key with its modifiers is it. Escape
// or another click gives up; Backspace, Delete and the cross clear it. While it records, keys reach neither menus nor
// layers. Bound as "value" it hands on an NMHotkey.
class HYThemeSRRecorderControl : public QWidget {
    Q_OBJECT
public:
    explicit HYThemeSRRecorderControl(QWidget* parent = nullptr);
    ~HYThemeSRRecorderControl() override;

    void setKeyCombo(const NMHotkey& hotkey);
    const NMHotkey& keyCombo() const { return hotkey_; }
    qint64 keyCode() const { return hotkey_.keyCode(); }
    quint64 modifiers() const { return hotkey_.modifierFlags(); }

    // Why the key can't be had, as "it's already being used …"; empty when it is free. The user reads it below the
    // control, and recording goes on.
    std::function<QString(const NMHotkey&)> reasonIfTaken;
    // What the user reads there now.
    const QString& refusal() const { return refusal_; }

    void beginRecording();
    // For whoever else takes the control from the user, whose next key was meant for it and acts as none.
    void endRecording();
    bool isRecording() const { return isRecording_; }

    int tag = 0;

    QSize sizeHint() const override { return {104, 24}; }
    QSize minimumSizeHint() const override { return {72, 24}; }

Q_SIGNALS:
    // By the user; the empty one when it was cleared.
    void keyComboDidChange(const vela::NMHotkey& hotkey);
    // Recording has ended, also when nothing has changed.
    void didEndRecording();

protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* receiver, QEvent* event) override;
    void paintEvent(QPaintEvent*) override;
    void mousePressEvent(QMouseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    void finish();
    void record(const QKeyEvent& event);
    void take(const NMHotkey& hotkey);
    void showRefusal(const QString& text);
    QRectF buttonRect() const;

    NMHotkey hotkey_;
    QString refusal_;
    bool isRecording_ = false;
};

} // namespace vela
