#pragma once

#include <QUrl>
#include <QWidget>
#include <functional>

namespace vela {

class Button;
class HeaderStrip;

// The title bar of the editor of a filter or a composition source: its name, a button that moves the preview between
// the top and the side, and one for help.
class HYParameterSettingsLayoutSwitchView : public QWidget {
    Q_OBJECT
public:
    explicit HYParameterSettingsLayoutSwitchView(QWidget* parent = nullptr);

    // "No title" for an empty one.
    void setTitle(const QString& title);
    const QString& title() const { return title_; }
    // Without one there is no help button.
    void setHelpURL(const QUrl& url);

    // Whether the preview is at the side now: the button offers the other place.
    void setShowsSidePreview(bool showsSidePreview);

    std::function<void()> didSwitchLayout;

    // What the buttons do.
    void switchLayout();
    void showHelp();

private:
    QString title_;
    QUrl helpURL_;
    HeaderStrip* strip_ = nullptr;
    Button *switchButton_ = nullptr, *helpButton_ = nullptr;
};

} // namespace vela
