# libvirt is linked with this library alone, which stays loaded until the process ends.
find_package(PkgConfig REQUIRED)
pkg_check_modules(VM_HOST REQUIRED IMPORTED_TARGET libvirt libvirt-qemu libnbd)
target_sources(zar_vm_host PRIVATE ${folder}/vm/model/disk_reader.cpp ${folder}/vm/model/host_objects.cpp)
target_link_libraries(zar_vm_host PUBLIC zar_system PkgConfig::VM_HOST LibXml2::LibXml2)
target_link_options(zar_vm_host INTERFACE LINKER:-z,nodelete)
