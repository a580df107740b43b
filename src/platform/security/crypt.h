// The few calls of the Windows cryptographic interface that stored passwords of other
// products need: an RC4 key made from an MD5 digest. Nothing new is enciphered this way.
#pragma once

#include <cstdint>

#include "platform/types.h"

using HCRYPTPROV = HANDLE;
using HCRYPTHASH = HANDLE;
using HCRYPTKEY = HANDLE;

inline constexpr DWORD PROV_RSA_FULL = 1;
inline constexpr DWORD CRYPT_NEWKEYSET = 8;
inline constexpr DWORD CRYPT_DELETEKEYSET = 0x10;
inline constexpr DWORD CRYPT_MACHINE_KEYSET = 0x20;
inline constexpr DWORD CRYPT_VERIFYCONTEXT = 0xF0000000;
inline constexpr DWORD CRYPT_EXPORTABLE = 1;
inline constexpr DWORD CALG_MD5 = 0x8003;
inline constexpr DWORD CALG_RC4 = 0x6801;
inline constexpr DWORD NTE_BAD_HASH_STATE = 0x8009000C;
inline constexpr DWORD NTE_BAD_ALGID = 0x80090008;
inline constexpr DWORD NTE_EXISTS = 0x8009000F;
inline constexpr DWORD NTE_BAD_KEYSET = 0x80090016;

// Key sets have a name and hold nothing; the machine directory remembers which exist.
BOOL CryptAcquireContextW(HCRYPTPROV* context, const WCHAR* keySet, const WCHAR* provider, DWORD type,
                          DWORD flags);
BOOL CryptReleaseContext(HCRYPTPROV context, DWORD flags);

BOOL CryptCreateHash(HCRYPTPROV context, DWORD algorithm, HCRYPTKEY key, DWORD flags, HCRYPTHASH* hash);
BOOL CryptHashData(HCRYPTHASH hash, const BYTE* data, DWORD size, DWORD flags);
BOOL CryptDestroyHash(HCRYPTHASH hash);

// 128 bits; the digest takes no more data afterwards.
BOOL CryptDeriveKey(HCRYPTPROV context, DWORD algorithm, HCRYPTHASH hash, DWORD flags, HCRYPTKEY* key);
BOOL CryptDestroyKey(HCRYPTKEY key);

// In place. After the final block the key starts from its beginning again.
BOOL CryptEncrypt(HCRYPTKEY key, HCRYPTHASH hash, BOOL final, DWORD flags, BYTE* data, DWORD* size,
                  DWORD room);
BOOL CryptDecrypt(HCRYPTKEY key, HCRYPTHASH hash, BOOL final, DWORD flags, BYTE* data, DWORD* size);
