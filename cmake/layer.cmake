# tabrinx_layer(<name> <what it uses>...)
#
# Makes the static library tabrinx_<name> from every .cc file in and below the current folder,
# except those of a sub-folder with a CMakeLists.txt, which is a layer of its own. Tests link the
# layers they need; api/CMakeLists.txt joins all of them into the one shared library.
function(tabrinx_layer name)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} *.cc)
  file(GLOB other_layers RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} */CMakeLists.txt)
  foreach(list_file ${other_layers})
    get_filename_component(folder ${list_file} DIRECTORY)
    list(FILTER sources EXCLUDE REGEX "^${folder}/")
  endforeach()
  add_library(tabrinx_${name} STATIC ${sources})
  target_include_directories(tabrinx_${name} PUBLIC ${PROJECT_SOURCE_DIR})
  target_link_libraries(tabrinx_${name} PUBLIC ${ARGN})
  set_property(GLOBAL APPEND PROPERTY TABRINX_LAYERS tabrinx_${name})
endfunction()
