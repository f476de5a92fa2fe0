// MD5, SHA-1 and CRC-32, in every build, with or without the cryptography library. Contexts belong to their caller;
// nothing here allocates, locks or reports. The processor's own instructions are used where it has them.
#pragma once

#include <cstdint>

inline constexpr int MD5_DIGEST_SIZE = 16;
inline constexpr int SHA1_DIGEST_SIZE = 20;

// --- MD5 (RFC 1321) -------------------------------------------------------------------------------------------------

struct MD5Context {
    uint32_t buf[4];  // chaining state
    uint32_t bits[2]; // message bits fed so far, low word first
    uint8_t in[64];   // the block that isn't full yet
};

void MD5Init(MD5Context* context);
void MD5Update(MD5Context* context, const void* data, uint32_t count); // any length, any number of calls
void MD5Final(uint8_t digest[MD5_DIGEST_SIZE], MD5Context* context);   // then the context is all zero bytes

// One 64-byte block, as sixteen words in host order, into the state.
void MD5Transform(uint32_t state[4], const uint32_t block[16]);

// Turns `words` little-endian 4-byte groups into words of the host, in place.
void byteReverse(uint8_t* bytes, uint32_t words);

// --- SHA-1 (FIPS 180-1) ---------------------------------------------------------------------------------------------

enum Sha1Result : int {
    SHA1_SUCCESS = 0,
    SHA1_NULL = 1,        // a null pointer; also what stays after more than 2^64 - 1 bits
    SHA1_STATE_ERROR = 3, // data after SHA1Final
};

struct SHA1Context {
    uint32_t Intermediate_Hash[5]; // chaining state
    uint32_t Length_Low;           // message bits fed so far
    uint32_t Length_High;
    int32_t Message_Block_Index; // bytes in Message_Block
    uint8_t Message_Block[64];
    int Computed;  // the digest is finished
    int Corrupted; // a result that every later call returns
};

// Each returns a Sha1Result. SHA1Update of no bytes succeeds whatever the pointers are. SHA1Final may be called again
// and writes the same digest.
int SHA1Init(SHA1Context* context);
int SHA1Update(SHA1Context* context, const void* data, uint32_t count);
int SHA1Final(SHA1Context* context, uint8_t digest[SHA1_DIGEST_SIZE]);

// --- CRC-32 ---------------------------------------------------------------------------------------------------------

// The CRC-32 of ISO-HDLC and IEEE 802.3, the checksum of volume blocks: 0 for no bytes, 0xCBF43926 for "123456789".
uint32_t bcrc32(const uint8_t* data, int32_t length);
