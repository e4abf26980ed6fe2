#include "app/window/opengl/HYShader.h"

#include "app/window/opengl/OpenGL.h"
#include "platform/data/Bundle.h"
#include "platform/data/Files.h"
#include "platform/threads/Log.h"

#include <cstdio>

namespace vela {

namespace {

struct Stage {
    GLenum type;
    const char *name, *nameInComplaint;
};

// 0 when it does not compile.
GLuint compile(const Stage& stage, const QString& path) {
    const auto file = readFile(path);
    const bool hasSource = file && std::ranges::all_of(*file, [](char each) { return uchar(each) < 128; });
    if (hasSource)
        velaLog(LogRendering, 4, QStringLiteral("%1 shader source:\n%2").arg(stage.name, QString::fromLatin1(*file)));
    const GLuint shader = hasSource ? glCreateShader(stage.type) : 0;
    GLint isCompiled = 0;
    if (shader) {
        velaLog(LogRendering, 3, QStringLiteral("compiling %1 shader").arg(stage.name));
        const char* source = (*file).constData();
        glShaderSource(shader, 1, &source, nullptr);
        glCompileShader(shader);
        glGetShaderiv(shader, GL_COMPILE_STATUS, &isCompiled);
        if (!isCompiled) {
            char complaint[512] = {};
            glGetShaderInfoLog(shader, sizeof complaint, nullptr, complaint);
            std::fprintf(stderr, "\ncan't compile %s %s %s", qUtf8Printable(path), stage.nameInComplaint, complaint);
            glDeleteShader(shader);
        }
    } else {
        velaLog(LogRendering, 2, QStringLiteral("could not create %1 shader object from %2").arg(stage.name, path));
    }
    velaLog(LogRendering, 3, QStringLiteral("%1 shader compiled == %2").arg(stage.name).arg(isCompiled));
    return isCompiled ? shader : 0;
}

unsigned loaded(unsigned& program, const char* name) {
    if (!program) program = HYShader::loadShader(name);
    return program;
}

} // namespace

unsigned HYShader::checkerboardShader() {
    return loaded(checkerboardShader_, "Checkerboard");
}

unsigned HYShader::stripesShader() {
    return loaded(stripesShader_, "Stripes");
}

unsigned HYShader::pictureShader() {
    return loaded(pictureShader_, "Picture");
}

unsigned HYShader::loadShader(const QString& name) {
    const QString vertexPath = Bundle::main().resource(name, "vertex", "Shaders"),
                  fragmentPath = Bundle::main().resource(name, "fragment", "Shaders");
    velaLog(LogRendering, 3, QStringLiteral("loading vertex shader at %1").arg(vertexPath));
    velaLog(LogRendering, 3, QStringLiteral("loading fragment shader at %1").arg(fragmentPath));
    const bool isThere = !vertexPath.isEmpty() && !fragmentPath.isEmpty();
    const unsigned program = isThere ? loadVertexShader(vertexPath, fragmentPath) : 0;
    if (!program) velaLog(LogRendering, 1, QStringLiteral("Could not load the shader \"%1\".").arg(name));
    return program;
}

unsigned HYShader::loadVertexShader(const QString& vertexPath, const QString& fragmentPath) {
    const GLuint shaders[] = {compile({GL_VERTEX_SHADER, "vertex", "vertexShader"}, vertexPath),
                              compile({GL_FRAGMENT_SHADER, "fragment", "fragmetShader"}, fragmentPath)};
    const GLuint program = shaders[0] && shaders[1] ? glCreateProgram() : 0;
    GLint isLinked = 0;
    if (program) {
        velaLog(LogRendering, 3, QStringLiteral("linking shaders"));
        for (const GLuint shader : shaders) glAttachShader(program, shader);
        glBindAttribLocation(program, 0, "corner");
        glLinkProgram(program);
        glGetProgramiv(program, GL_LINK_STATUS, &isLinked);
    } else {
        velaLog(
            LogRendering, 2,
            QStringLiteral("could not create program object from shaders:\n\t%1\n\t%2").arg(vertexPath, fragmentPath));
    }
    velaLog(LogRendering, 3, QStringLiteral("shaders linked == %1").arg(isLinked));
    for (const GLuint shader : shaders) glDeleteShader(shader); // they go with the program
    if (!isLinked) glDeleteProgram(program);
    return isLinked ? program : 0;
}

} // namespace vela
