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
# What makes databases stand still is for machines of 64 bits alone.
set(component "")
set(place ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/vmkrvvss)
if(WINDOWS_COMPILER_x86_64)
    foreach(program DummyBAProxy.exe ProxyBAClient.exe ProxyBAServer.exe KrvVmwareDpVSS.dll)
        string(REGEX REPLACE "\\..*" ".c" source ${program})
        set(source ${folder}/vm/guest/windows/${source})
        set(kind -municode)
        if(program MATCHES "dll$")
            set(kind -shared)
        endif()
        add_custom_command(OUTPUT ${place}/${program}
                           DEPENDS ${source} ${folder}/vm/guest/windows/snapshot_signals.h
                           COMMAND ${CMAKE_COMMAND} -E make_directory ${place}
                           COMMAND ${WINDOWS_COMPILER_x86_64} -std=c11 ${kind} -Os -s -Wall -Wextra -Werror
                                   -o ${place}/${program} ${source} -lole32 -loleaut32 -luuid -ladvapi32)
        list(APPEND component ${place}/${program})
    endforeach()
    foreach(script DeleteACMFiles.bat KrvMSSqlLogTruncation.bat register_app.vbs)
        configure_file(${folder}/vm/guest/windows/${script} ${place}/${script} COPYONLY)
        list(APPEND component ${place}/${script})
    endforeach()
    install(PROGRAMS ${component} DESTINATION lib/zar/vmkrvvss)
endif()
if(programs)
    set(script ${folder}/vm/guest/windows/DeleteVMScanFiles.bat)
    configure_file(${script} ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/vmscan/DeleteVMScanFiles.bat COPYONLY)
    install(FILES ${script} DESTINATION lib/zar/vmscan)
    add_custom_target(guest_programs ALL DEPENDS ${programs} ${component})
    add_dependencies(programs guest_programs)
endif()
