#pragma once

#include "app/base/uikit/values/HYLiveState.h"
#include "platform/object/Property.h"

#include <QDateTime>
#include <QUrl>

namespace vela {

class HYRemoteSurfaceChangeSubscriber;
class HYRemoteSurfaceManager;
class HYRemoteSurfaceWebViewInteractor;

// A grid of buttons that was laid out in the web remote. Name and size come from the show's data store, the buttons
// from the surface's own page, which is kept open unseen for as long as somebody subscribes. Main thread.
class HYRemoteSurface : public Object {
public:
    struct Button {
        qint64 x = 0, y = 0, width = 1, height = 1; // in cells; whatever the page said
        QString text;
        HYLiveState liveState = HYLiveState::Off;

        // None unless it has all six.
        static std::optional<Button> fromDictionary(const QVariantMap& dictionary);
        bool covers(qint64 column, qint64 row) const;
        bool operator==(const Button&) const = default;
    };

    // Null for a record that can't be read.
    static Ref<HYRemoteSurface> fromRecord(const QVariantMap& record, const Ref<HYRemoteSurfaceManager>& manager);
    HYRemoteSurface(const QString& identifier, const QDateTime& createdAt, const Ref<HYRemoteSurfaceManager>& manager);

    const QString identifier;
    const QDateTime createdAt;
    const Weak<HYRemoteSurfaceManager> manager;
    Property<QString> name{this, "name"};
    Property<qint64> width{this, "width"}, height{this, "height"};

    // False, and nothing changes, when it can't be read.
    bool updateProperties(const QVariantMap& record);
    // Of its page; empty while remote control is off.
    QUrl httpURL() const;

    const QList<Button>& buttons() const { return buttons_; }
    // Tells the subscribers what differs.
    void setButtons(const QList<Button>& buttons);
    std::optional<Button> buttonAt(qint64 x, qint64 y) const;

    // Subscribers are held weakly.
    void addSubscriber(const Ref<HYRemoteSurfaceChangeSubscriber>& subscriber);
    void removeSubscriber(const HYRemoteSurfaceChangeSubscriber* subscriber);
    // Null without subscribers.
    const Ref<HYRemoteSurfaceWebViewInteractor>& interactor() const { return interactor_; }

private:
    void handleButtonChange(QList<Button> before, const QList<Button>& now);
    void tell(const std::function<void(HYRemoteSurfaceChangeSubscriber&)>& report);

    QList<Button> buttons_;
    QList<Weak<HYRemoteSurfaceChangeSubscriber>> subscribers_;
    Ref<HYRemoteSurfaceWebViewInteractor> interactor_;
};

class HYRemoteSurfaceChangeSubscriber {
public:
    // There were none before.
    virtual void didLoadButtons(const QList<HYRemoteSurface::Button>&) {}
    // In this order. A button that was moved or resized is removed and added.
    virtual void didRemoveButton(const HYRemoteSurface::Button&) {}
    virtual void didChangeButton(const HYRemoteSurface::Button&) {}
    virtual void didAddButton(const HYRemoteSurface::Button&) {}

protected:
    ~HYRemoteSurfaceChangeSubscriber() = default;
};

} // namespace vela
