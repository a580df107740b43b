find_package(PkgConfig REQUIRED)
pkg_check_modules(FUSE3 REQUIRED IMPORTED_TARGET fuse3)
target_link_libraries(zar_vm_agent PUBLIC PkgConfig::FUSE3)
