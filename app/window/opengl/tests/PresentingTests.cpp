#include "app/window/opengl/HYOpenGLContext.h"
#include "app/window/opengl/HYOpenGLView.h"
#include "app/window/opengl/HYRenderingEngineManager.h"
#include "app/window/opengl/HYShader.h"
#include "app/window/opengl/OpenGL.h"
#include "app/window/previews/HYRenderingEngineView.h"
#include "platform/data/UserDefaults.h"
#include "platform/testing/Testing.h"
#include "platform/testing/VirtualDesktop.h"
#include "platform/ui/pictures/PictureWindow.h"

#include <QApplication>
#include <QDeadlineTimer>
#include <QLabel>
#include <QScreen>
#include <QTemporaryDir>
#include <QThread>
#include <gtest/gtest.h>

namespace vela {

std::unique_ptr<QApplication> testing::makeApplication(int& argc, char** argv) {
    static const VirtualDesktop desktop;
    qputenv("LIBGL_ALWAYS_SOFTWARE", "1");
    return std::make_unique<QApplication>(argc, argv);
}

namespace {

using testing::spinUntil;
using testing::VirtualDesktop;
using Style = HYRenderingEngineView::BackgroundStyle;
constexpr int Patience = 30000;

class HandEngine : public HYRenderingEngine {
public:
    using HYRenderingEngine::notifyDelegatesWithFrame;
    using HYRenderingEngine::popEvent;
    void pauseRenderingWaitUntilPaused(bool, double) override {}
    void unpauseRendering() override {}
};

// No two neighbours are alike. The left third is opaque, the right one clear.
PixelBufferRef noise(int seed, int middleAlpha = 255) {
    QImage image(333, 187, QImage::Format_ARGB32);
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            image.setPixel(x, y, qRgba(x * 7 + seed, y * 13, x * y, x < 111 ? 255 : x < 222 ? middleAlpha : 0));
    return PixelBuffer::fromImage(image);
}

// As any other program would see it.
QImage onScreen(const QWidget& widget) {
    const QPoint at = widget.mapTo(widget.window(), QPoint());
    return widget.screen()
        ->grabWindow(widget.window()->winId(), at.x(), at.y(), widget.width(), widget.height())
        .toImage()
        .convertToFormat(QImage::Format_RGB32);
}

int largestDifference(const QImage& one, const QImage& other) {
    if (one.size() != other.size()) return 255;
    if (one == other) return 0;
    int largest = 0;
    const uchar *a = one.constBits(), *b = other.constBits();
    for (qsizetype i = 0, count = one.sizeInBytes(); i < count; ++i)
        if (i % 4 != 3) largest = std::max(largest, std::abs(a[i] - b[i]));
    return largest;
}

std::shared_ptr<PictureOverlay> overlayOf(const QWidget& widget) {
    for (QObject* child : widget.children())
        if (auto* view = dynamic_cast<HYOpenGLView*>(child)) return view->overlay();
    return nullptr;
}

bool isByCard(const QWidget& widget) {
    return !overlayOf(widget)->covered().isEmpty();
}

// As if the user chose the card again.
void force(bool isForced) {
    UserDefaults::standard().setValue(HYPresentWithOpenGL, isForced ? QVariant(true) : QVariant());
    auto& manager = HYRenderingEngineManager::sharedRenderingEngineManager();
    manager.usedRendererID = manager.usedRendererID();
}

struct Preview : ::testing::Test {
    Preview() {
        force(true);
        view.setGeometry(13, 21, 401, 301);
        view.updateRenderingEngine(engine);
        EXPECT_TRUE(VirtualDesktop::open(&window, {50, 60, 500, 400}));
        EXPECT_TRUE(spinUntil([&] { return isByCard(view); }, Patience));
    }
    QImage painted() { return window.grab().toImage().convertToFormat(QImage::Format_RGB32); }
    // Waits until the view has a new picture, and the screen shows what the widgets would paint.
    void expectSamePixels(const PixelBufferRef& picture, int tolerance = 0) {
        const QImage before = painted();
        engine->notifyDelegatesWithFrame(picture, {});
        int difference = -1;
        const auto isSame = [&] {
            const QImage now = painted();
            return now != before && (difference = largestDifference(onScreen(window), now)) <= tolerance;
        };
        EXPECT_TRUE(spinUntil(isSame, Patience)) << "off by " << difference;
    }

    // Whether the card comes to draw into its window: the widgets don't know this picture.
    bool cardDraws() {
        QImage green(1, 1, QImage::Format_RGB32);
        green.fill(Qt::green);
        return spinUntil(
            [&] {
                overlayOf(view)->present({PixelBuffer::fromImage(green), {0, 0, 50, 50}});
                return onScreen(view).pixelColor(10, 10) == Qt::green;
            },
            Patience);
    }

    const Ref<HandEngine> engine = make<HandEngine>();
    QWidget window;
    HYRenderingEngineView view{&window};
};

TEST_F(Preview, HasTheSamePixelsBothWays) {
    const struct {
        Style style;
        QSize size;
        int alpha;
        bool isOnAir;
        int tolerance; // blending rounds
    } cases[] = {{Style::Black, {401, 301}, 128, false, 0},
                 {Style::Checkerboard, {333, 301}, 255, false, 0},
                 {Style::Stripes, {470, 187}, 255, false, 0},
                 {Style::Checkerboard, {450, 350}, 100, false, 1},
                 {Style::Black, {600, 500}, 255, true, 1}};
    int seed = 0;
    for (const auto& [style, size, alpha, isOnAir, tolerance] : cases) {
        SCOPED_TRACE(++seed);
        view.setBackgroundStyle(style);
        view.setDrawProgramOutIndicator(isOnAir);
        view.resize(size);
        expectSamePixels(noise(seed * 40, alpha), tolerance);
        expectSamePixels(noise(seed * 40 + 20, alpha), tolerance);
        EXPECT_TRUE(isByCard(view));
    }
}

TEST_F(Preview, IsReallyDrawnByTheCardAndLetsClicksThrough) {
    expectSamePixels(noise(0));
    EXPECT_TRUE(cardDraws());
    VirtualDesktop::click(&view);
    EXPECT_TRUE(spinUntil([&] {
        const auto event = engine->popEvent().event;
        return event && event->type == RendererEvent::LeftMouseDown;
    }));
}

TEST_F(Preview, LeavesWhatLiesOnItToBeSeenAndFollowsTheWidget) {
    QLabel above("Nothing is selected", &window);
    above.move(0, 150);
    above.show();
    view.setShowSourceLabel(true);
    expectSamePixels(noise(0));
    view.move(-40, 70);
    expectSamePixels(noise(50));
    window.setWindowFlag(Qt::FramelessWindowHint); // which hides it
    window.show();
    ASSERT_TRUE(spinUntil([&] { return isByCard(view); }, Patience));
    expectSamePixels(noise(100));
}

TEST_F(Preview, GoesOnWithoutACardThatFailsOrIsOnlySoftware) {
    overlayOf(view)->present({PixelBuffer::create({20000, 1}), {0, 0, 50, 50}}); // too wide for a texture
    ASSERT_TRUE(spinUntil([&] { return !isByCard(view); }, Patience));
    expectSamePixels(noise(0));

    force(true);
    ASSERT_TRUE(spinUntil([&] { return isByCard(view); }, Patience) && cardDraws());
    const auto* lost = window.windowHandle()->findChild<QWindow*>();
    VirtualDesktop::act({"windowclose", QString::number(lost->winId())});
    expectSamePixels(noise(20));
    EXPECT_TRUE(spinUntil([&] { return !isByCard(view); }, Patience));

    force(true);
    ASSERT_TRUE(spinUntil([&] { return isByCard(view); }, Patience));
    force(false);
    ASSERT_TRUE(spinUntil([&] { return !isByCard(view); }, Patience));
    expectSamePixels(noise(50));
    EXPECT_FALSE(isByCard(view));
}

TEST(Fullscreen, HasTheSamePixelsBothWaysAndOutlastsTheCard) {
    force(false);
    PictureWindow window(QGuiApplication::primaryScreen());
    ASSERT_TRUE(VirtualDesktop::hasKeyboard(&window));
    const auto present = [&](const PixelBufferRef& picture) { window.inlet()([picture] { return picture; }); };
    const auto isBlack = [&] { return onScreen(window).pixelColor(100, 300) == Qt::black; };
    present(nullptr);
    ASSERT_TRUE(spinUntil(isBlack, Patience));
    present(noise(1, 128));
    ASSERT_TRUE(spinUntil([&] { return !isBlack(); }, Patience));
    const QImage byProcessor = onScreen(window);

    force(true);
    ASSERT_TRUE(spinUntil([&] { return isByCard(window); }, Patience));
    present(nullptr);
    ASSERT_TRUE(spinUntil(isBlack, Patience));
    present(noise(1, 128));
    const QDeadlineTimer deadline(Patience); // the main thread serves nobody meanwhile
    while (onScreen(window) != byProcessor && !deadline.hasExpired()) QThread::msleep(10);
    EXPECT_EQ(largestDifference(onScreen(window), byProcessor), 0);

    ASSERT_TRUE(spinUntil(
        [&] {
            overlayOf(window)->present({PixelBuffer::create({20000, 1}), {0, 0, 50, 50}});
            return !isByCard(window);
        },
        Patience));
    present(nullptr);
    EXPECT_TRUE(spinUntil(isBlack, Patience));
}

// Else a driver may end the program with the card.
TEST(Context, IsLostWhenItsCardIsReset) {
    force(true);
    const auto& card = *HYRenderingEngineManager::sharedRenderingEngineManager().presentingCard();
    if (!QByteArray(eglQueryString(card.display, EGL_EXTENSIONS)).contains("EGL_EXT_create_context_robustness"))
        GTEST_SKIP() << "not with this driver";
    for (const auto& context :
         {HYOpenGLContext::createRendererContext(card), HYOpenGLContext::createScreenDrawingContext(card)})
        EXPECT_TRUE(context && context->use([] {
            GLint strategy = 0;
            glGetIntegerv(GL_RESET_NOTIFICATION_STRATEGY, &strategy);
            return strategy == GL_LOSE_CONTEXT_ON_RESET;
        }));
}

TEST(Shader, ThatIsFaultyGivesNoProgram) {
    force(true);
    const auto context = HYOpenGLContext::createRendererContext(
        *HYRenderingEngineManager::sharedRenderingEngineManager().presentingCard());
    const QTemporaryDir folder;
    const auto file = [&](const char* name, const QByteArray& text) {
        QFile file(folder.filePath(name));
        EXPECT_TRUE(file.open(QIODevice::WriteOnly) && file.write(text) > 0);
        return file.fileName();
    };
    const QString vertex = file("vertex", "void main() { gl_Position = vec4(0.0); }");
    const std::pair<const char*, bool> cases[] = {{"void main() { gl_FragColor = vec4(1.0); }", true},
                                                  {"void main() { gl_FragColor = vec4(1.0); } // \xc3\xa4", false},
                                                  {"void main() { nonsense }", false},
                                                  {"void missing(); void main() { missing(); }", false}};
    EXPECT_TRUE(context->use([&] {
        for (const auto& [text, loads] : cases)
            EXPECT_EQ(HYShader::loadVertexShader(vertex, file("fragment", text)) != 0, loads) << text;
        return HYShader::loadShader("Missing") == 0;
    }));
}

} // namespace

} // namespace vela
