// The password store. Its key and its lock lie in the installation's directory.
#pragma once

#include "base/environment.h"
#include "engine/member.h"
#include "session/sign_on/password_file.h"

namespace zar {

class PasswordMember : public EngineMember {
private:
    static std::u16string directory() {
        const Environment* environment = current<Environment>();
        std::u16string directory = environment ? environment->zarDir.value_or(u"") : u"";
        if (!directory.empty() && !directory.ends_with(u'\\')) directory += u'\\';
        return directory;
    }

    PasswordFile store_{directory()};
    Present<PasswordFile> present_{store_};
    Present<EncryptKeyStore> keysPresent_{store_};
};

}  // namespace zar
