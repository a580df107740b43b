target_link_libraries(zar_platform ${scope} OpenSSL::Crypto SQLite::SQLite3 ${CMAKE_DL_LIBS} crypt)
target_link_libraries(zar_platform ${scope} backtrace)  # comes with the compiler
# Loaded where it is needed: only its declarations are.
set_source_files_properties(${folder}/platform/text/xml.cpp PROPERTIES INCLUDE_DIRECTORIES "${LIBXML2_INCLUDE_DIRS}")
