#pragma once

#include <QString>

namespace vela {

// The programs that views draw with, loaded when first asked for. Each is 0 when it can't be loaded, and is tried again
// the next time. All take one attribute, number 0: a corner's place in x and y, and what is to be seen there in z and
// w. Only while their context is current.
class HYShader {
public:
    // Shaders that take points of the view,
    unsigned checkerboardShader();
    unsigned stripesShader();
    // and this one a place in the bound texture.
    unsigned pictureShader();

    // From the files `name`.vertex and `name`.fragment in the application's folder "Shaders".
    static unsigned loadShader(const QString& name);
    static unsigned loadVertexShader(const QString& vertexPath, const QString& fragmentPath);

private:
    unsigned checkerboardShader_ = 0, stripesShader_ = 0, pictureShader_ = 0;
};

} // namespace vela
