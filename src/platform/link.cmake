target_link_libraries(zar_platform ${scope} OpenSSL::Crypto crypt)
