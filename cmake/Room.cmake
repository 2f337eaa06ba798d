# A room is one folder of sources, with its subfolders, and one static library, which other rooms
# see only when they name it: its headers are found through a folder of links made for it alone, so
# an include that goes against the arrows does not compile.
#
#   oxu_room(oxu_timer USES oxu_sync oxu_trace)      in src/oxu/threading/timer/CMakeLists.txt
#
# Its headers are included by their path below src/: "oxu/threading/timer/timer.h". APART: its sources
# are never compiled as one, since they use the same private names on purpose.

if(NOT PROJECT_IS_TOP_LEVEL) # whatever the project around this one warns of
  set(OXU_WARNINGS -w)
elseif(NOT FUZZ) # those of g++ count
  set(OXU_WARNINGS -Wall -Wextra -Wpedantic) # errors where CMAKE_COMPILE_WARNING_AS_ERROR is on
endif()

# Sets `root` to an include folder in which this folder alone is found, as `path`.
function(oxu_include_root target path root)
  set(folder ${PROJECT_BINARY_DIR}/rooms/${target})
  get_filename_component(parent ${folder}/${path} DIRECTORY)
  file(MAKE_DIRECTORY ${parent})
  file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR} ${folder}/${path} SYMBOLIC)
  set(${root} ${folder} PARENT_SCOPE)
endfunction()

# This folder as a library, whose headers are included by their path below `base`.
function(oxu_folder_library target base)
  file(RELATIVE_PATH path ${base} ${CMAKE_CURRENT_SOURCE_DIR})
  oxu_include_root(${target} ${path} root)

  file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
  if(sources)
    add_library(${target} STATIC ${sources})
    target_include_directories(${target} PUBLIC ${root})
    target_link_libraries(${target} PUBLIC oxu_headers ${ARGN})
    target_compile_options(${target} PRIVATE ${OXU_WARNINGS})
  else()
    add_library(${target} INTERFACE)
    target_include_directories(${target} INTERFACE ${root})
    target_link_libraries(${target} INTERFACE oxu_headers ${ARGN})
  endif()
endfunction()

function(oxu_room target)
  cmake_parse_arguments(ROOM "APART" "" "USES" ${ARGN})
  if(ROOM_APART)
    set(CMAKE_UNITY_BUILD OFF)
  endif()
  oxu_folder_library(${target} ${PROJECT_SOURCE_DIR}/src ${ROOM_USES})
endfunction()

# Adds the nearest folders below this one that have a CMakeLists.txt, so that a new one needs no
# edit anywhere, and a folder that only groups others needs no such file.
function(oxu_add_folders)
  file(GLOB_RECURSE lists CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} CMakeLists.txt)
  list(REMOVE_ITEM lists CMakeLists.txt)
  foreach(list ${lists})
    cmake_path(GET list PARENT_PATH folder)
    cmake_path(GET folder PARENT_PATH above)
    while(above AND NOT ${above}/CMakeLists.txt IN_LIST lists)
      cmake_path(GET above PARENT_PATH above)
    endwhile()
    if(NOT above)
      add_subdirectory(${folder})
    endif()
  endforeach()
endfunction()
