# libzar.so: the functions of stream_finder.h for other programs, and no other symbol.
set(here ${CMAKE_CURRENT_LIST_DIR})
add_library(zar SHARED ${here}/stream_finder.cpp)
target_link_libraries(zar PRIVATE zar_platform)
target_link_options(zar PRIVATE -Wl,--version-script=${here}/exports.map)
target_include_directories(zar INTERFACE ${folder})
set_target_properties(zar PROPERTIES LINK_DEPENDS ${here}/exports.map)
