target_link_libraries(zar_storage ${scope} SQLite::SQLite3 zstd)
