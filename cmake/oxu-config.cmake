# find_package(oxu) gives oxu::headers, the module's interfaces, and oxu::host, the host kit.
include(CMakeFindDependencyMacro)
find_dependency(OpenSSL)
find_dependency(Threads)
include(${CMAKE_CURRENT_LIST_DIR}/oxu-targets.cmake)
