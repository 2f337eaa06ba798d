# A room is one folder of sources and one static library, which other rooms see only when they name
# it: its headers are found through a folder of links made for it alone, so an include that goes
# against the arrows does not compile.
#
#   oxu_room(oxu_timer USES oxu_thread oxu_trace)      in src/oxu/timer/CMakeLists.txt
#
# Its headers are included by their path below src/: "oxu/timer/timer.h".

if(NOT FUZZ) # those of g++ count
  set(OXU_WARNINGS -Wall -Wextra -Wpedantic -Werror)
endif()

# Sets `root` to an include folder in which this folder alone is found, as `path`.
function(oxu_include_root target path root)
  set(folder ${CMAKE_BINARY_DIR}/rooms/${target})
  get_filename_component(parent ${folder}/${path} DIRECTORY)
  file(MAKE_DIRECTORY ${parent})
  file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR} ${folder}/${path} SYMBOLIC)
  set(${root} ${folder} PARENT_SCOPE)
endfunction()

function(oxu_room target)
  cmake_parse_arguments(ROOM "" "" "USES" ${ARGN})
  file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR}/src ${CMAKE_CURRENT_SOURCE_DIR})
  oxu_include_root(${target} ${path} root)

  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  if(sources)
    add_library(${target} STATIC ${sources})
    target_include_directories(${target} PUBLIC ${root})
    target_link_libraries(${target} PUBLIC oxu_include ${ROOM_USES})
    target_compile_options(${target} PRIVATE ${OXU_WARNINGS})
  else()
    add_library(${target} INTERFACE)
    target_include_directories(${target} INTERFACE ${root})
    target_link_libraries(${target} INTERFACE oxu_include ${ROOM_USES})
  endif()
endfunction()

# The tests of one room: every .cpp file of the folder in one program, which CTest runs whole.
#
#   oxu_test(timer_test USES oxu_timer)
function(oxu_test target)
  cmake_parse_arguments(TEST "" "" "USES" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  if(NOT sources)
    return()
  endif()
  add_executable(${target} ${sources})
  target_link_libraries(${target} PRIVATE ${TEST_USES} oxu_host GTest::gmock GTest::gtest_main)
  target_compile_options(${target} PRIVATE ${OXU_WARNINGS})
  add_test(NAME ${target} COMMAND ${target})
  set_tests_properties(${target} PROPERTIES TIMEOUT 300)
endfunction()

# Adds every folder below this one that has a CMakeLists.txt, so that a new one needs no edit here.
function(oxu_add_folders)
  file(GLOB lists CONFIGURE_DEPENDS */CMakeLists.txt)
  foreach(list ${lists})
    get_filename_component(folder ${list} DIRECTORY)
    add_subdirectory(${folder})
  endforeach()
endfunction()
