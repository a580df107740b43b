# Warnings are errors for all of our code.
add_compile_options(-Wall -Wextra -Wpedantic -Wnon-virtual-dtor -Woverloaded-virtual -Wformat=2 -Werror)
# GCC 12 reports string operations of its own library here.
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    add_compile_options(-Wno-restrict -Wno-stringop-overread $<$<CONFIG:Release>:-Wno-maybe-uninitialized>)
endif()

if(ZAR_SANITIZE)
    # Sanitizers change what the optimizer sees, and with it warnings that guess at run-time values.
    add_compile_options(-fsanitize=${ZAR_SANITIZE} -fno-omit-frame-pointer -O1
                        -Wno-maybe-uninitialized -Wno-stringop-overflow -Wno-array-bounds -Wno-tsan)
    add_link_options(-fsanitize=${ZAR_SANITIZE})
    if(ZAR_SANITIZE MATCHES "address")
        # Its tables hold a million addresses, which each start of a program would work out for a second.
        string(APPEND CMAKE_EXE_LINKER_FLAGS " -no-pie")
    endif()
    if(ZAR_SANITIZE MATCHES "undefined")
        # Without descriptions of all that could be wrong: a program with them takes most of its time to start.
        add_compile_options(-fsanitize-undefined-trap-on-error)
    endif()
endif()

# Both only save time; nothing depends on them.
find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()
find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()
