# What `cmake --install` puts in place. The prefix may be chosen then, and moved later.
include(CMakePackageConfigHelpers)
include(GNUInstallDirs)

install(TARGETS tabrinx EXPORT tabrinx INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})

set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/tabrinx)
install(EXPORT tabrinx NAMESPACE tabrinx:: FILE tabrinxConfig.cmake DESTINATION ${package_folder})
write_basic_package_version_file(tabrinxConfigVersion.cmake COMPATIBILITY SameMinorVersion)
install(FILES ${CMAKE_CURRENT_BINARY_DIR}/tabrinxConfigVersion.cmake DESTINATION ${package_folder})

# The pkg-config file finds the header from its own place.
file(RELATIVE_PATH includedir_from_libdir
     ${CMAKE_INSTALL_FULL_LIBDIR} ${CMAKE_INSTALL_FULL_INCLUDEDIR})
configure_file(${CMAKE_CURRENT_LIST_DIR}/tabrinx.pc.in tabrinx.pc @ONLY)
install(FILES ${CMAKE_CURRENT_BINARY_DIR}/tabrinx.pc DESTINATION ${CMAKE_INSTALL_LIBDIR}/pkgconfig)

# The pages and examples that the public header names, in the folders in which it names them.
install(DIRECTORY ${PROJECT_SOURCE_DIR}/docs ${PROJECT_SOURCE_DIR}/examples
        DESTINATION ${CMAKE_INSTALL_DATAROOTDIR}/doc/tabrinx)
# And the files that those pages name, where they name them.
foreach(file coordsys/objects/parameters.def coordsys/projections/projections.def
             coordsys/transformations/methods.def xml/schema/definitions.xsd)
  get_filename_component(folder ${file} DIRECTORY)
  install(FILES ${PROJECT_SOURCE_DIR}/${file}
          DESTINATION ${CMAKE_INSTALL_DATAROOTDIR}/doc/tabrinx/${folder})
endforeach()

# The built-in coordinate systems may be passed on only with this notice.
install(FILES ${PROJECT_SOURCE_DIR}/data/epsg/NOTICE.md
        DESTINATION ${CMAKE_INSTALL_DATAROOTDIR}/doc/tabrinx)
