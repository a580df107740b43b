# One target a room, found by looking: a new folder or file needs no edit here.
#
#   src/ROOM/**.cpp        library zar_ROOM
#   src/ROOM/**_test.cpp   program ROOM_test, one ctest entry
#   src/ROOM/**_main.cpp   program named after the file: zarc_main.cpp becomes zarc
#   src/ROOM/**_so.cpp       what programs load: zarimage_so.cpp becomes zarimage.so
#   src/ROOM/link.cmake    what else the room links, if anything
#
# A room links every room on a lower floor of src/floors.txt. One that is not listed there yet
# stands on the roof: it may use all others, and nobody may use it.

function(zar_add_rooms folder)
    add_custom_target(programs)  # all that is installed
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${folder}/floors.txt)
    file(GLOB folders CONFIGURE_DEPENDS LIST_DIRECTORIES true ${folder}/*)  # a new room is noticed
    file(STRINGS ${folder}/floors.txt rows REGEX "^[0-9]")
    foreach(room IN LISTS folders)
        get_filename_component(room ${room} NAME)
        if(IS_DIRECTORY ${folder}/${room} AND NOT "${rows};" MATCHES " ${room}[;/]")
            list(APPEND rows "99 ${room}")
        endif()
    endforeach()
    set(built "")
    foreach(row IN LISTS rows)
        string(REGEX MATCH "^([0-9]+) +([a-z0-9_/]+)" _ "${row}")
        set(floor ${CMAKE_MATCH_1})
        set(room ${CMAKE_MATCH_2})
        if(NOT EXISTS ${folder}/${room})
            continue()
        endif()
        set(below "")
        foreach(other IN LISTS built)
            string(REPLACE "=" ";" other ${other})
            list(GET other 0 otherFloor)
            list(GET other 1 otherTarget)
            if(otherFloor LESS floor)
                list(PREPEND below ${otherTarget})
            endif()
        endforeach()
        if(row MATCHES " apart$")  # it says itself what it needs, so that it is built within seconds
            set(below "")
        endif()
        set(inside ${rows})  # rooms in this one
        list(FILTER inside INCLUDE REGEX " ${room}/")
        list(TRANSFORM inside REPLACE "^[0-9]+ +([a-z0-9_/]+).*" "/\\1/")
        list(JOIN inside "|" inside)
        zar_add_room(${folder} ${room} "${below}" "${inside}")
        string(REPLACE "/" "_" target zar_${room})
        if(NOT row MATCHES " apart$")
            list(APPEND built "${floor}=${target}")
        endif()
    endforeach()
endfunction()

# An installed program leaves behind what only debuggers read, four fifths of it. Crash logs still name functions.
function(install_small file)
    install(CODE "execute_process(COMMAND \"${CMAKE_STRIP}\" --strip-debug
                  \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/${file}\" COMMAND_ERROR_IS_FATAL ANY)")
endfunction()

function(zar_add_room folder room below inside)
    string(REPLACE "/" "_" name ${room})
    file(GLOB_RECURSE all CONFIGURE_DEPENDS ${folder}/${room}/*.cpp)
    if(inside)
        list(FILTER all EXCLUDE REGEX "${inside}")
    endif()
    set(tests ${all})
    list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
    set(mains ${all})
    list(FILTER mains INCLUDE REGEX "_main\\.cpp$")
    set(libraries ${all})
    list(FILTER libraries INCLUDE REGEX "_so\\.cpp$")
    set(sources ${all})
    list(FILTER sources EXCLUDE REGEX "_(test|main|so)\\.cpp$")

    if(sources)
        add_library(zar_${name} STATIC ${sources})
        set(scope PUBLIC)
    else()
        add_library(zar_${name} INTERFACE)
        set(scope INTERFACE)
    endif()
    target_include_directories(zar_${name} ${scope} ${folder})
    target_link_libraries(zar_${name} ${scope} ${below} Threads::Threads)
    if(EXISTS ${folder}/${room}/link.cmake)
        include(${folder}/${room}/link.cmake)
    endif()

    foreach(main IN LISTS mains)
        get_filename_component(program ${main} NAME_WE)
        string(REGEX REPLACE "_main$" "" program ${program})
        add_executable(${program} ${main})
        target_link_libraries(${program} PRIVATE zar_${name})
        if(program MATCHES "^zar")  # for people; the others build something
            install(TARGETS ${program} RUNTIME)
            install_small(bin/${program})
            add_dependencies(programs ${program})
        endif()
    endforeach()

    foreach(source IN LISTS libraries)
        get_filename_component(library ${source} NAME_WE)
        string(REGEX REPLACE "_so$" "" library ${library})
        add_library(${library} MODULE ${source})
        set_target_properties(${library} PROPERTIES PREFIX ""
                              LIBRARY_OUTPUT_DIRECTORY ${CMAKE_RUNTIME_OUTPUT_DIRECTORY})
        target_link_libraries(${library} PRIVATE zar_${name})
        target_link_options(${library} PRIVATE LINKER:--as-needed,--gc-sections)
        install(TARGETS ${library} LIBRARY DESTINATION lib/zar)
        install_small(lib/zar/${library}.so)
        add_dependencies(programs ${library})
    endforeach()

    if(tests)
        add_executable(${name}_test ${tests})
        target_link_libraries(${name}_test PRIVATE zar_${name} zar_test_main)
        target_compile_options(${name}_test PRIVATE -O0)  # building them takes longer than running them
        if(TARGET message_repository)  # from the room base on, tests may show messages
            add_dependencies(${name}_test message_repository)
        endif()
        add_test(NAME ${name} COMMAND ${name}_test)
        set_tests_properties(${name} PROPERTIES TIMEOUT 10800)
    endif()
endfunction()
