# Headers, libraries and a CMake package. find_package(VRKPoly) gives VRKPoly::Host and VRKPoly::Operators, and
# so does add_subdirectory.
include(CMakePackageConfigHelpers)

set_target_properties(VRKPolyHost PROPERTIES EXPORT_NAME Host)
set(installed_targets VRKPolyHost)
if(TARGET VRKPolyOperators)
  set_target_properties(VRKPolyOperators PROPERTIES EXPORT_NAME Operators INSTALL_RPATH $ORIGIN)
  list(APPEND installed_targets VRKPolyOperators)
endif()
foreach(target IN LISTS installed_targets)
  get_target_property(name ${target} EXPORT_NAME)
  add_library(VRKPoly::${name} ALIAS ${target})
  set_target_properties(${target} PROPERTIES VERSION ${PROJECT_VERSION} SOVERSION ${PROJECT_VERSION_MAJOR})
endforeach()
set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/VRKPoly)

install(TARGETS ${installed_targets} EXPORT VRKPolyTargets)
install(EXPORT VRKPolyTargets NAMESPACE VRKPoly:: DESTINATION ${package_folder})
# Side by side as here: headers include each other relative to themselves, as an application may have a
# mesh/mesh.h of its own, earlier on its include path.
install(DIRECTORY host include DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/VRKPoly FILES_MATCHING PATTERN "*.h")
configure_package_config_file(cmake/VRKPolyConfig.cmake.in ${PROJECT_BINARY_DIR}/VRKPolyConfig.cmake
  INSTALL_DESTINATION ${package_folder})
write_basic_package_version_file(${PROJECT_BINARY_DIR}/VRKPolyConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${PROJECT_BINARY_DIR}/VRKPolyConfig.cmake ${PROJECT_BINARY_DIR}/VRKPolyConfigVersion.cmake
  DESTINATION ${package_folder})
