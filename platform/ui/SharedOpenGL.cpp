#include "ui/SharedOpenGL.h"

#include "threads/Log.h"

#include <QGuiApplication>
#include <QOpenGLContext>

// What Qt calls itself when the attribute was set before the application was made.
void qt_gl_set_global_share_context(QOpenGLContext* context);

namespace vela {

void shareOpenGLContexts() {
    if (QOpenGLContext::globalShareContext()) return;
    QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
    auto* context = new QOpenGLContext(qGuiApp);
    if (!context->create()) velaLog(LogGeneral, 1, QStringLiteral("There is no OpenGL for web pages."));
    qt_gl_set_global_share_context(context);
}

} // namespace vela
