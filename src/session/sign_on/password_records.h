// How one password stands in the store. Byte 0 is the format:
//
//     4  nonce (12), enciphered text, check value (16): AES-256-GCM under the
//        installation's key. A record that was moved to another place is worthless.
//     3  DES-56 under a text made of the node's or entity's name. Only read: anybody
//        who has the record has the password.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/secret.h"
#include "base/text/bytes.h"
#include "reduction/codes.h"

namespace zar {

std::vector<std::uint8_t> sealRecord(const Secret& installationKey, std::u16string_view place,
                                     const Secret& text);
// rc::noPassword for a record that is damaged, foreign or of an unknown format.
// `oldFormat` tells that it should be written anew.
Rc openRecord(const Secret& installationKey, std::u16string_view place, std::u16string_view name,
              ByteView record, Secret& text, bool& oldFormat);

// The cipher of format 3, also of older records that have no format byte.
Rc openOldCipher(std::u16string_view name, ByteView enciphered, Secret& text);
// Sixteen characters made of a name.
Secret dsStrHashDigits(std::string_view name);

}  // namespace zar
