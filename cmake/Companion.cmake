# The module and its companions lie in one folder, each under its own name, whatever a project around
# this one chooses for its libraries.
function(oxu_lay_beside_module target)
  foreach(config IN LISTS CMAKE_CONFIGURATION_TYPES CMAKE_BUILD_TYPE)
    string(TOUPPER ${config} config)
    set_property(TARGET ${target} PROPERTY LIBRARY_OUTPUT_DIRECTORY_${config})
    set_property(TARGET ${target} PROPERTY ${config}_POSTFIX)
  endforeach()
  set_target_properties(${target} PROPERTIES
    LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/src/module)
endfunction()

# A library beside the module, whose functions the module binds by name. Without SOURCES it has no
# code, and merely depends on libraries of the system: so the process has one instance of them.
#
#   oxu_companion(crypto_ssl_1_1 LIBRARIES OpenSSL::SSL)      makes crypto_ssl_1_1.so
function(oxu_companion name)
  cmake_parse_arguments(COMPANION "" "" "SOURCES;LIBRARIES" ${ARGN})
  if(NOT COMPANION_SOURCES)
    set(COMPANION_SOURCES ${CMAKE_CURRENT_BINARY_DIR}/${name}.cpp)
    file(CONFIGURE OUTPUT ${COMPANION_SOURCES} CONTENT "")
  endif()
  add_library(${name} MODULE ${COMPANION_SOURCES})
  target_compile_options(${name} PRIVATE ${OXU_WARNINGS})
  target_link_options(${name} PRIVATE LINKER:--no-as-needed)
  target_link_libraries(${name} PRIVATE ${COMPANION_LIBRARIES})
  set_target_properties(${name} PROPERTIES PREFIX "")
  oxu_lay_beside_module(${name})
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
