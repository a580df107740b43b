target_link_libraries(zar_platform ${scope} OpenSSL::Crypto SQLite::SQLite3 ${LIBXML2_LIBRARIES} crypt)
target_link_libraries(zar_platform ${scope} backtrace)  # comes with the compiler
set_source_files_properties(${folder}/platform/xml.cpp PROPERTIES INCLUDE_DIRECTORIES "${LIBXML2_INCLUDE_DIRS}")
