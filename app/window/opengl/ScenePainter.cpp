#include "app/window/opengl/ScenePainter.h"

#include "app/window/opengl/HYRenderingEngineManager.h"
#include "app/window/opengl/OpenGL.h"
#include "platform/threads/HostClock.h"
#include "platform/threads/Log.h"

namespace vela {

namespace {

// A screen that is switched off takes one picture a second.
constexpr double PatienceWithACard = 3;

// Fills `place`, in pixels from the top left of the window, with what the program in use has in `content`.
void drawQuad(const QRectF& place, const QRectF& content, QSize window) {
    const auto left = float(2 * place.left() / window.width() - 1),
               right = float(2 * place.right() / window.width() - 1),
               top = float(1 - 2 * place.top() / window.height()),
               bottom = float(1 - 2 * place.bottom() / window.height());
    const float corners[4][4] = {{left, top, float(content.left()), float(content.top())},
                                 {right, top, float(content.right()), float(content.top())},
                                 {left, bottom, float(content.left()), float(content.bottom())},
                                 {right, bottom, float(content.right()), float(content.bottom())}};
    glVertexAttribPointer(0, 4, GL_FLOAT, GL_FALSE, 0, corners);
    glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
}

void drawFrame(const QRect& place, int width, const QColor& color, QSize window) {
    const QRgb pixel = qPremultiply(color.rgba());
    glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 1, 1, 0, GL_BGRA, GL_UNSIGNED_BYTE, &pixel);
    for (const QRect& side : QRegion(place) - place.adjusted(width, width, -width, -width))
        drawQuad(side, {0, 0, 1, 1}, window);
}

GLuint makeTexture() {
    GLuint texture = 0;
    glGenTextures(1, &texture);
    glBindTexture(GL_TEXTURE_2D, texture);
    for (const GLenum filter : {GL_TEXTURE_MIN_FILTER, GL_TEXTURE_MAG_FILTER})
        glTexParameteri(GL_TEXTURE_2D, filter, GL_NEAREST); // pictures come as large as they are shown
    return texture;
}

} // namespace

void ScenePainter::prepare() {
    run(&ScenePainter::makeContext);
}

void ScenePainter::setWindow(uintptr_t window) {
    window_ = window;
    run(&ScenePainter::attachWindow);
}

void ScenePainter::draw(PictureOverlay::Scene scene) {
    if (const double deadline = deadline_; deadline > 0 && hostSeconds() > deadline)
        return fail(QStringLiteral("does not answer"));
    std::unique_lock lock(mutex_);
    const bool isDue = std::exchange(waiting_, std::move(scene)).has_value();
    lock.unlock();
    if (!isDue) run(&ScenePainter::drawLatest);
}

void ScenePainter::close(Block done) {
    report_ = nullptr;
    hasEnded_ = true;
    runOpenGL(queue_, [this, self = shared_from_this(), done] {
        context_.reset(); // with all that was made in it
        Queue::main().async(done);
    });
}

void ScenePainter::run(bool (ScenePainter::*step)()) {
    runOpenGL(queue_, [this, self = shared_from_this(), step] {
        if (hasEnded_) return;
        deadline_ = hostSeconds() + patience_;
        if (!(this->*step)()) fail(QStringLiteral("has failed"));
        deadline_ = 0;
    });
}

void ScenePainter::fail(const QString& reason) {
    if (hasEnded_.exchange(true)) return;
    velaLog(LogRendering, 1, QStringLiteral("The graphics card %1. Pictures are shown without it.").arg(reason));
    send(Report::Unable);
}

void ScenePainter::send(Report report) {
    Queue::main().async([self = shared_from_this(), report] {
        if (const auto handler = self->report_) handler(report);
    });
}

// ---- On the queue

bool ScenePainter::makeContext() {
    const GraphicsCard* card = HYRenderingEngineManager::sharedRenderingEngineManager().presentingCard();
    if (card) {
        context_ = HYOpenGLContext::createScreenDrawingContext(*card);
        if (!context_) return false;
        if (card->isAccelerated()) patience_ = PatienceWithACard;
    }
    send(card ? Report::Ready : Report::Unable);
    return true;
}

bool ScenePainter::attachWindow() {
    // A driver may crash at a window that has gone.
    return windowExists(window_) && context_->setWindow(window_) && context_->use([this] {
        if (!shader_.pictureShader()) return false;
        pictureTexture_ = makeTexture();
        colorTexture_ = makeTexture();
        glClearColor(0, 0, 0, 1);
        glDisable(GL_DITHER);
        glEnable(GL_BLEND);
        glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
        glEnableVertexAttribArray(0);
        return true;
    });
}

bool ScenePainter::drawLatest() {
    std::unique_lock lock(mutex_);
    const PictureOverlay::Scene scene = *std::exchange(waiting_, std::nullopt);
    lock.unlock();
    return windowExists(window_) && context_->use([&] {
        // Some drivers give their buffers a window's new size only with the next swap.
        const QSize size = context_->windowSize();
        if (size.isEmpty()) return false;
        for (int passes = std::exchange(windowSize_, size) == size ? 1 : 2; passes > 0; --passes)
            if (!paint(scene, size) || glGetError() != GL_NO_ERROR || !context_->flushBuffer()) return false;
        return true;
    });
}

bool ScenePainter::paint(const PictureOverlay::Scene& scene, QSize size) {
    using Pattern = PictureOverlay::Pattern;
    glViewport(0, 0, size.width(), size.height());
    glClear(GL_COLOR_BUFFER_BIT);
    if (!scene.picture) return true;
    const QRectF place = scene.place;
    if (scene.pattern != Pattern::Black) {
        const GLuint program =
            scene.pattern == Pattern::Stripes ? shader_.stripesShader() : shader_.checkerboardShader();
        if (!program) return false;
        glUseProgram(program);
        drawQuad(place, {place.topLeft() / scene.scale, place.size() / scene.scale}, size);
    }
    const PixelBufferRef picture = PixelBuffer::bgra(scene.picture);
    if (!picture) return false;
    glUseProgram(shader_.pictureShader());
    upload(*picture);
    drawQuad(place, {0, 0, 1, 1}, size);
    if (scene.frameWidth > 0) {
        glBindTexture(GL_TEXTURE_2D, colorTexture_);
        drawFrame(scene.place, scene.frameWidth, scene.frameColor, size);
    }
    return true;
}

void ScenePainter::upload(const PixelBuffer& picture) {
    const int width = picture.width(), height = picture.height();
    glBindTexture(GL_TEXTURE_2D, pictureTexture_);
    if (std::exchange(textureSize_, picture.size()) != picture.size())
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, width, height, 0, GL_BGRA, GL_UNSIGNED_BYTE, nullptr);
    glPixelStorei(GL_UNPACK_ROW_LENGTH, picture.bytesPerRow() / 4);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, GL_BGRA, GL_UNSIGNED_BYTE, picture.bytes());
}

} // namespace vela
