# `cmake --build build --target package` makes build/velacast.deb of what `run` has built. The package depends on the
# libraries that are linked, and on what else packages.txt has for the program but the tools that build it.

execute_process(COMMAND ${CMAKE_SOURCE_DIR}/scripts/packages program OUTPUT_VARIABLE packages
    OUTPUT_STRIP_TRAILING_WHITESPACE COMMAND_ERROR_IS_FATAL ANY)
string(REPLACE "\n" ";" packages "${packages}")
list(FILTER packages EXCLUDE REGEX "-dev$|^(g\\+\\+|cmake|ninja-build|ccache|pkg-config|mold|file)$")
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
