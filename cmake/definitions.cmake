# tabrinx_generate_definitions(<target> <what>)
#
# Adds to the target the C++ file that data/generator/generate.py writes for <what>.
find_package(Python3 3.9 REQUIRED COMPONENTS Interpreter)

function(tabrinx_generate_definitions target what)
  set(data ${PROJECT_SOURCE_DIR}/data)
  set(lists runtime/code_ranges.def transformations/methods.def objects/parameters.def
            projections/projections.def)
  list(TRANSFORM lists PREPEND ${PROJECT_SOURCE_DIR}/coordsys/)
  file(GLOB inputs CONFIGURE_DEPENDS ${data}/generator/*.py ${data}/*/*.csv)
  set(output ${CMAKE_CURRENT_BINARY_DIR}/generated_${what}.cc)
  add_custom_command(
    OUTPUT ${output}
    COMMAND Python3::Interpreter -B ${data}/generator/generate.py ${what} ${output}
    DEPENDS ${inputs} ${lists}
    COMMENT "Generating the built-in ${what}")
  target_sources(${target} PRIVATE ${output})
  set_source_files_properties(${output} PROPERTIES COMPILE_OPTIONS "-O0;-g0")
endfunction()
