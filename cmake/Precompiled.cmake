# Headers of the system that nearly every file includes. Reading them is most of the time that a small file takes, so
# they are compiled once for each kind of file. None of ours belongs here: changing it would compile everything anew.

set(VELA_TEST_OPTIONS -O0) # optimising a test takes longer than running it

function(vela_precompile name)
    cmake_parse_arguments(ARG "" "" "HEADERS;OPTIONS;BESIDE" ${ARGN})
    file(CONFIGURE OUTPUT ${name}.cpp CONTENT "")
    add_library(${name} OBJECT ${CMAKE_BINARY_DIR}/${name}.cpp)
    # Only Qt's core is linked: whoever uses the result must have all the definitions that it was made with.
    target_link_libraries(${name} PRIVATE Qt6::Core)
    target_include_directories(${name} SYSTEM PRIVATE ${Qt6Widgets_INCLUDE_DIRS})
    target_compile_options(${name} PRIVATE ${ARG_OPTIONS})
    list(TRANSFORM ARG_HEADERS REPLACE ".+" "<\\0>")
    target_precompile_headers(${name} PRIVATE ${ARG_HEADERS})
    # The result is never the same twice. The compiler cache goes by this description of it instead.
    file(CONFIGURE OUTPUT CMakeFiles/${name}.dir/cmake_pch.hxx.gch.sum
        CONTENT "Qt ${Qt6_VERSION} ${ARG_BESIDE}: ${ARG_HEADERS}")
endfunction()

set(core algorithm array atomic chrono cmath condition_variable deque functional map memory mutex optional span thread
    unordered_map vector QDateTime QDir QFile QFileInfo QHash QList QLocale QObject QPointer QRect QRegularExpression
    QSet QString QStringList QUrl QUuid QVariant)
set(widgets QApplication QBoxLayout QColor QIcon QImage QLabel QLineEdit QMenu QMouseEvent QPainter QPainterPath
    QPushButton QWidget)
vela_precompile(vela_precompiled_core HEADERS ${core})
vela_precompile(vela_precompiled_widgets HEADERS ${core} ${widgets})
vela_precompile(vela_precompiled_tests HEADERS ${core} ${widgets} future QProcess QTemporaryDir gmock/gmock.h
    gtest/gtest.h OPTIONS ${VELA_TEST_OPTIONS} BESIDE GoogleTest ${GTest_VERSION})
target_link_libraries(vela_precompiled_tests PRIVATE GTest::gmock)

# Gives a library the headers that its folder is likely to need.
function(vela_precompiled name)
    file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    if(folder MATCHES "^platform/ui$|^app/(base/shell|launch|window)|/(views|controls)$")
        target_precompile_headers(${name} REUSE_FROM vela_precompiled_widgets)
    else()
        target_precompile_headers(${name} REUSE_FROM vela_precompiled_core)
    endif()
endfunction()
