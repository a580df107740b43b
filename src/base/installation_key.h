// The key under which this installation enciphers the secrets that it stores.
// It is random, made once, and only its owner can read it: without the file a
// stored password is worth nothing.
#pragma once

#include <cstddef>
#include <string_view>

#include "base/rc.h"
#include "base/secret.h"

namespace zar {

inline constexpr std::size_t installationKeySize = 32;

// Reads the key from the file, and makes the file when it does not exist yet;
// processes that do so at once get the same key. A file that holds no whole key is
// a failure, of which people hear, and stays as it is.
Rc installationKey(std::u16string_view path, Secret& key);
// rc::notFound where there is no such file.
Rc readInstallationKey(std::u16string_view path, Secret& key);

}  // namespace zar
