find_package(PkgConfig REQUIRED)
pkg_check_modules(ARCHIVE REQUIRED IMPORTED_TARGET libarchive)
target_link_libraries(zar_vm_backup PUBLIC PkgConfig::ARCHIVE)
