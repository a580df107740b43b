// What other ends say that makes no sense, in the error log. Strangers say such things as often as they like,
// and always others:
//
//     if (isNewRefusal("A verb is too long.\n")) (void)errorLogWrite("A verb is too long: 17 bytes.\n");
#pragma once

#include <string_view>

namespace zar {

// True for the first of its kind in a minute. Of others the kind alone is logged, and the log counts them.
bool isNewRefusal(std::string_view kind);

// Clients close the line when they trust no such server, most of them without a word.
void tellCertificateRefused(std::u16string_view address);

}  // namespace zar
