# Headers, libraries and a package file, so that a host writes:
#   find_package(KvDrawing REQUIRED)
#   target_link_libraries(host PRIVATE KvDrawing::QX_DbCore)
include(CMakePackageConfigHelpers)
get_property(modules GLOBAL PROPERTY KV_MODULES)
install(TARGETS ${modules} EXPORT KvDrawingTargets
        LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR}
        RUNTIME DESTINATION ${CMAKE_INSTALL_BINDIR})
install(DIRECTORY Kernel/Include/ Drawing/Include/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/KvDrawing)
install(EXPORT KvDrawingTargets NAMESPACE KvDrawing:: DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/KvDrawing)
configure_package_config_file(cmake/KvDrawingConfig.cmake.in ${PROJECT_BINARY_DIR}/KvDrawingConfig.cmake
  INSTALL_DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/KvDrawing)
write_basic_package_version_file(${PROJECT_BINARY_DIR}/KvDrawingConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/KvDrawingConfig.cmake ${PROJECT_BINARY_DIR}/KvDrawingConfigVersion.cmake
        DESTINATION ${CMAKE_INSTALL_LIBDIR}/cmake/KvDrawing)
