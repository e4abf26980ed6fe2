#pragma once

#include "platform/object/Object.h"
#include "platform/threads/Queue.h"

namespace vela {

class HYRemoteSurface;
class WebPage;

// Keeps a surface's page of the web remote open, unseen: the page knows the buttons, and presses them. It is loaded
// anew when the server starts, the password or the show's identifier changes, or it has failed. Main thread.
class HYRemoteSurfaceWebViewInteractor : public Object {
public:
    explicit HYRemoteSurfaceWebViewInteractor(const Ref<HYRemoteSurface>& surface);
    ~HYRemoteSurfaceWebViewInteractor() override;

    // Nothing happens while there is no page.
    void pressButtonAt(qint64 x, qint64 y);
    // For good.
    void stop();

protected:
    void setup() override;

private:
    void setupWebviewAfter(Seconds delay);
    void setupWebview();
    void dropWebView();
    void didReceive(const QVariant& body);
    // Why a press did nothing; empty when that is over.
    void tellShow(const QString& refusal) const;
    void fetchButtons();
    void evaluate(const QString& script, std::function<void(const QVariant&)> succeeded = {});

    const Weak<HYRemoteSurface> surface_;
    std::shared_ptr<WebPage> webView_;
    std::vector<Token> tokens_;
    Timer reload_;
};

} // namespace vela
