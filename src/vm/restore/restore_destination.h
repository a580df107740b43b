// The folder into which a whole machine is restored as files: below the one that somebody has named, else
// below VMBACKDIR, which a run has settled.
//
//     D:\restore\fullvm\web\RESTORE_DATE_2026_12_24[18-30-00]
#pragma once

#include <string>
#include <string_view>

#include "base/rc.h"
#include "settings/option_values.h"

namespace zar {

struct clientOptions;

// `destPath`: what somebody has named, or nothing; then the folder.
Rc vmGetRestoreDestination(const clientOptions& options, std::u16string_view vmName, std::u16string& destPath,
                           bool withoutDate);

}  // namespace zar
