# The message catalogue. Its numbers become a header, by which tools/check-messages
# finds code with a number that the catalogue lacks; its texts become the
# repository file that programs and tests find beside themselves.
set(catalogue ${folder}/base/messages/english.txt)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${catalogue})
file(READ ${catalogue} rows)
string(REGEX MATCHALL "(^|\n)[0-9]+" numbers "${rows}")
string(REGEX REPLACE "[;\n]+" "," numbers "${numbers}")
string(REGEX REPLACE "^," "" numbers "${numbers}")
file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/generated/base/catalogue_numbers.h @ONLY CONTENT [[
// Made from src/base/messages/english.txt.
#pragma once
#include <cstdint>
namespace zar {
inline constexpr std::uint32_t catalogueNumbers[] = {@numbers@};
}
]])
target_include_directories(zar_base ${scope} ${CMAKE_BINARY_DIR}/generated)

set(repository ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/qveenu.txt)
add_custom_command(OUTPUT ${repository}
                   COMMAND make_messages ${catalogue} ${repository}
                   DEPENDS make_messages ${catalogue}
                   COMMENT "Making the message repository")
add_custom_target(message_repository ALL DEPENDS ${repository})
install(FILES ${repository} DESTINATION share/zar)  # see messagesDirectory in message_repository.cpp
