find_package(PkgConfig REQUIRED)
pkg_check_modules(ARCHIVE REQUIRED IMPORTED_TARGET libarchive)
target_link_libraries(zar_vm_guest PUBLIC PkgConfig::ARCHIVE)

# Programs for Windows guests, where their compiler is: those of 64 bits lie in one folder, those of 32 and the
# script in another.
set(programs "")
foreach(kind x86_64=vmkrvvss i686=vmscan)
    string(REPLACE "=" ";" kind ${kind})
    list(GET kind 0 processor)
    list(GET kind 1 place)
    find_program(WINDOWS_COMPILER_${processor} ${processor}-w64-mingw32-gcc)
    if(NOT WINDOWS_COMPILER_${processor})
        continue()
    endif()
    foreach(program BackupMon CheckEnv GuestLogin)
        set(source ${folder}/vm/guest/windows/${program}.c)
        set(made ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/${place}/${program}.exe)
        add_custom_command(OUTPUT ${made} DEPENDS ${source}
                           COMMAND ${CMAKE_COMMAND} -E make_directory ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/${place}
                           COMMAND ${WINDOWS_COMPILER_${processor}} -std=c11 -municode -Os -s -Wall -Wextra -Werror
                                   -o ${made} ${source})
        install(PROGRAMS ${made} DESTINATION lib/zar/${place})
        list(APPEND programs ${made})
    endforeach()
endforeach()
if(programs)
    set(script ${folder}/vm/guest/windows/DeleteVMScanFiles.bat)
    configure_file(${script} ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/vmscan/DeleteVMScanFiles.bat COPYONLY)
    install(FILES ${script} DESTINATION lib/zar/vmscan)
    add_custom_target(guest_programs ALL DEPENDS ${programs})
    add_dependencies(programs guest_programs)
endif()
