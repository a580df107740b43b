#include "platform/security/crypt.h"

#include <gtest/gtest.h>

#include "platform/errors.h"
#include "platform/processes/handles.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

TEST(Crypt, keySetsAreRemembered) {
    TestMachine machine;
    HCRYPTPROV context = nullptr;
    const auto acquire = [&](DWORD flags) {
        return CryptAcquireContextW(&context, u"Keys", nullptr, PROV_RSA_FULL, CRYPT_MACHINE_KEYSET | flags);
    };
    EXPECT_FALSE(acquire(0));
    EXPECT_EQ(GetLastError(), NTE_BAD_KEYSET);
    ASSERT_TRUE(acquire(CRYPT_NEWKEYSET));
    EXPECT_TRUE(CryptReleaseContext(context, 0));
    ASSERT_TRUE(acquire(0));
    EXPECT_TRUE(CryptReleaseContext(context, 0));
    EXPECT_FALSE(acquire(CRYPT_NEWKEYSET));
    EXPECT_EQ(GetLastError(), NTE_EXISTS);
    EXPECT_TRUE(acquire(CRYPT_DELETEKEYSET));
    EXPECT_FALSE(acquire(0));
}

TEST(Crypt, derivesRc4KeysFromMd5) {
    HCRYPTPROV context = nullptr;
    HCRYPTHASH hash = nullptr;
    HCRYPTKEY key = nullptr;
    ASSERT_TRUE(CryptAcquireContextW(&context, nullptr, nullptr, PROV_RSA_FULL, CRYPT_VERIFYCONTEXT));
    ASSERT_TRUE(CryptCreateHash(context, CALG_MD5, nullptr, 0, &hash));
    const std::string_view text = "key";
    ASSERT_TRUE(CryptHashData(hash, reinterpret_cast<const BYTE*>(text.data()), 3, 0));
    ASSERT_TRUE(CryptDeriveKey(context, CALG_RC4, hash, CRYPT_EXPORTABLE, &key));
    EXPECT_FALSE(CryptHashData(hash, reinterpret_cast<const BYTE*>(text.data()), 3, 0));

    // "secret" under RC4 with the 16 bytes of MD5("key").
    const std::vector<BYTE> expected = {0x1C, 0x70, 0x78, 0x75, 0x2B, 0xBA};
    std::vector<BYTE> data = {'s', 'e', 'c', 'r', 'e', 't'};
    DWORD size = 6;
    ASSERT_TRUE(CryptEncrypt(key, nullptr, TRUE, 0, data.data(), &size, 6));
    EXPECT_EQ(data, expected);
    ASSERT_TRUE(CryptDecrypt(key, nullptr, FALSE, 0, data.data(), &(size = 2)));
    ASSERT_TRUE(CryptDecrypt(key, nullptr, TRUE, 0, data.data() + 2, &(size = 4)));
    EXPECT_EQ(std::string(data.begin(), data.end()), "secret");
    EXPECT_TRUE(CryptDestroyKey(key) && CryptDestroyHash(hash) && CryptReleaseContext(context, 0));
    EXPECT_FALSE(CryptDestroyKey(key));
}

}  // namespace
}  // namespace zar
