target_link_libraries(zar_reduction ${scope} OpenSSL::Crypto zstd)
