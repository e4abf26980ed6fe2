#pragma once

#include "platform/web/WebPage.h"

#include <QWebEnginePage>

namespace vela {

class EnginePage;

// Qt's page, kept from everything that would disturb a running show, and with a way for its scripts to call back.
class GuardedPage final : public QWebEnginePage {
public:
    GuardedPage(QWebEngineProfile* profile, const WebPage::Options& options, EnginePage& owner);
    ~GuardedPage() override;

    // Whether a document has arrived since this was last set to false.
    bool hasDocument = false;

private:
    class RequestGuard;

    void addScript(const QString& source, quint32 world);
    void documentDidArrive();

    bool acceptNavigationRequest(const QUrl& url, NavigationType type, bool isMainFrame) override;
    void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel, const QString& text, int, const QString&) override;
    void javaScriptAlert(const QUrl&, const QString&) override {}
    bool javaScriptConfirm(const QUrl&, const QString& question) override;
    bool javaScriptPrompt(const QUrl&, const QString&, const QString&, QString*) override { return false; }
    QStringList chooseFiles(FileSelectionMode, const QStringList&, const QStringList&) override { return {}; }

    EnginePage& owner_;
    const std::unique_ptr<RequestGuard> guard_;
    // Our scripts write to the console, behind this. Frames of other sites can't know it.
    const QString mark_;
    bool hasLostRenderer_ = false;
};

} // namespace vela
