target_link_libraries(zar_session ${scope} OpenSSL::SSL)
