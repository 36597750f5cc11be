# tabrinx_layer(<name> <what it uses>...)
#
# Makes the static library tabrinx_<name> from every .cc file of the current folder. Tests link
# the layers they need; api/CMakeLists.txt joins all of them into the one shared library.
function(tabrinx_layer name)
  file(GLOB sources CONFIGURE_DEPENDS *.cc)
  add_library(tabrinx_${name} STATIC ${sources})
  target_include_directories(tabrinx_${name} PUBLIC ${PROJECT_SOURCE_DIR})
  target_link_libraries(tabrinx_${name} PUBLIC ${ARGN})
  set_property(GLOBAL APPEND PROPERTY TABRINX_LAYERS tabrinx_${name})
endfunction()
