# A library beside the module that has no code and merely depends on libraries of the system. The
# module binds their functions through it by name, and so shares one instance with the process.
#
#   oxu_companion(dblite LIBRARIES sqlite3)      makes dblite.so
function(oxu_companion name)
  cmake_parse_arguments(COMPANION "" "" "LIBRARIES" ${ARGN})
  file(CONFIGURE OUTPUT ${name}.cpp CONTENT "")
  add_library(${name} MODULE ${CMAKE_CURRENT_BINARY_DIR}/${name}.cpp)
  target_link_options(${name} PRIVATE LINKER:--no-as-needed)
  target_link_libraries(${name} PRIVATE ${COMPANION_LIBRARIES})
  set_target_properties(${name} PROPERTIES
    PREFIX "" LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/src/module)
  install(TARGETS ${name} DESTINATION ${OXU_MODULE_FOLDER})
  set_property(GLOBAL APPEND PROPERTY OXU_COMPANIONS ${name}.so)
endfunction()

# A program that links rooms instead of loading the module looks for the companions beside itself:
# this puts links to them into its folder.
function(oxu_link_companions folder)
  get_property(files GLOBAL PROPERTY OXU_COMPANIONS)
  file(MAKE_DIRECTORY ${folder})
  foreach(file ${files})
    file(CREATE_LINK ${PROJECT_BINARY_DIR}/src/module/${file} ${folder}/${file} SYMBOLIC)
  endforeach()
endfunction()
