target_link_libraries(zar_platform ${scope} OpenSSL::Crypto SQLite::SQLite3 crypt)
target_link_libraries(zar_platform ${scope} backtrace)  # comes with the compiler
