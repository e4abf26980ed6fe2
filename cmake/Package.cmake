# `cmake --build build --target package` makes build/velacast.deb of what `run` has built. The package depends on the
# libraries that are linked, and on what else packages.txt has for the program but the tools that build it.

file(STRINGS packages.txt lines REGEX "^[[a-z0-9]")
set(packages)
foreach(line ${lines})
    if(line MATCHES "^\\[")
        set(section ${line})
    elseif(section STREQUAL "[program]" AND NOT line MATCHES "-dev$|^(g\\+\\+|cmake|ninja-build|ccache|pkg-config|mold|file)$")
        list(APPEND packages ${line})
    endif()
endforeach()
list(JOIN packages ", " CPACK_DEBIAN_PACKAGE_DEPENDS)
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGE_NAME velacast)
set(CPACK_PACKAGE_FILE_NAME velacast)
set(CPACK_PACKAGE_CONTACT velaCast)
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "Live video production")
set(CPACK_STRIP_FILES ON)
set(CMAKE_SKIP_PACKAGE_ALL_DEPENDENCY ON) # tests are not needed
include(CPack)
