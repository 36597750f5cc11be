# What `cmake --install` puts in place. The prefix may be chosen then, and moved later.
include(CMakePackageConfigHelpers)

install(TARGETS tabrinx EXPORT tabrinx
        LIBRARY DESTINATION lib
        PUBLIC_HEADER DESTINATION include
        INCLUDES DESTINATION include)

install(EXPORT tabrinx NAMESPACE tabrinx:: FILE tabrinxConfig.cmake DESTINATION lib/cmake/tabrinx)
write_basic_package_version_file(tabrinxConfigVersion.cmake COMPATIBILITY SameMinorVersion)
install(FILES ${CMAKE_CURRENT_BINARY_DIR}/tabrinxConfigVersion.cmake DESTINATION lib/cmake/tabrinx)

configure_file(${CMAKE_CURRENT_LIST_DIR}/tabrinx.pc.in tabrinx.pc @ONLY)
install(FILES ${CMAKE_CURRENT_BINARY_DIR}/tabrinx.pc DESTINATION lib/pkgconfig)

# The built-in coordinate systems may be passed on only with this notice.
install(FILES ${PROJECT_SOURCE_DIR}/data/epsg/NOTICE.md DESTINATION share/doc/tabrinx)
