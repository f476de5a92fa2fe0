// The state of a running restore, which its record loop (restore.cc), its data writer (restore_data.cc) and its
// signatures and ciphers (restore_crypto.cc) share.
#pragma once

#include <string>
#include <vector>

#include "filed/filed.h"

// Decrypts one file. What was encrypted is a sequence of packets: their length in 4 big-endian bytes, then a data
// record as it was before. Packets and received records begin and end at different places.
struct RESTORE_CIPHER_CTX {
    Cipher_Context* cipher; // null: nothing is decrypted
    uint32_t block_size;
    POOLMEM* buf;       // decrypted, not written yet; a packet begins at its start
    int32_t buf_len;    // bytes in `buf`
    int32_t packet_len; // length of the packet at the start of `buf` with its length field; 0: not known yet
};

// An access control list or extended attribute that waits until all of the file has come.
struct RESTORE_DATA_STREAM {
    int32_t stream;
    std::string content;
};

struct r_ctx {
    JCR* jcr;
    int32_t stream;      // kind of the current record
    int32_t prev_stream; // of the record before
    int32_t full_stream; // `stream` as received, marks included
    int32_t comp_stream; // last compressed data stream of the current file
    BFILE bfd;           // the file being restored
    uint64 fileAddr;     // the writer's position in it
    uint32_t size;       // of the current record's data
    int flags;           // for the data writer: FindOption bits
    BFILE forkbfd;       // of a resource fork: no stream opens it here
    uint64 fork_addr;
    int64 fork_size;
    int fork_flags;
    int32_t type; // FileType of the file that was closed last
    ATTR* attr;   // of the current file
    bool extract; // the current file is open and takes data
    bool created; // it is there, without data: a folder, a link, a node
    std::vector<RESTORE_DATA_STREAM> delayed_streams;
    Signature* sig;     // of the current file
    Crypto_Session* cs; // with the key of its data
    RESTORE_CIPHER_CTX cipher_ctx;
    RESTORE_CIPHER_CTX fork_cipher_ctx;
};

// The header of a record from a volume: "rechdr <session> <session time> <file index> <stream> <length>".
struct RecordHead {
    uint32_t session_id;
    uint32_t session_time;
    int32_t file_index;
    int32_t stream; // with its marks
    uint32_t size;  // of the data
};

// Receives the next record, whose data are then the storage connection's message. `failed`: after a message, or when the
// job has been cancelled.
enum class Received { record, end_of_data, failed };
Received receive_record(FD_JCR* jcr, RecordHead* head);

// Finishes the current file: the rest of its data, its owner, lists, attributes, mode and times. Then it takes its place.
void close_previous_stream(FD_JCR* jcr, r_ctx& rctx);

// --- The data writer (restore_data.cc) ------------------------------------------------------------------------------

// What a data stream needs done before its bytes are a file's: FO_SPARSE_DATA, FO_COMPRESS, FO_ENCRYPT_DATA,
// FO_WIN32_SPLIT. -1 when it isn't a data stream.
int data_stream_flags(int32_t stream);

// What is wrong with a file that can't be completed; the job has a message.
inline constexpr int32_t DAMAGED = -1;   // the record: the backup has no better one
inline constexpr int32_t UNWRITTEN = -2; // nothing: its data couldn't be written here

// Writes one data record at *addr, which moves on. `buf` is changed. The number of bytes written, 0 when all was kept
// for later (decryption), or one of the above: the caller closes the file.
int32_t extract_data(FD_JCR* jcr, BFILE* bfd, char* buf, int32_t buflen, uint64* addr, int flags, int32_t stream,
                     RESTORE_CIPHER_CTX* cipher_ctx);

// The steps of it, in this order; each is for the streams that have the flag. They move `data` and `length` to what the
// step has left. False after a message.
bool sparse_data(FD_JCR* jcr, BFILE* bfd, uint64* addr, char** data, uint32_t* length);
bool decompress_data(FD_JCR* jcr, int32_t stream, char** data, uint32_t* length);
bool store_data(FD_JCR* jcr, BFILE* bfd, char* data, int32_t length, bool win32_split);
// All three. 0, or what is wrong.
int32_t write_record(FD_JCR* jcr, BFILE* bfd, uint64* addr, int flags, int32_t stream, char* data, uint32_t* length);

void free_inflater(FD_JCR* jcr);       // the job's inflate stream and its buffer
const char* zlib_strerror(int status); // never null

// Closes the handle of a resource fork. -1, with a warning, when it holds another number of bytes than `osize`.
int bclose_chksize(FD_JCR* jcr, BFILE* bfd, int64 osize);

// --- Signatures and ciphers (restore_crypto.cc) ---------------------------------------------------------------------

void decode_signature(FD_JCR* jcr, r_ctx& rctx, const char* data, uint32_t length);
// False after a message: the file's data can't be read.
bool decode_session(FD_JCR* jcr, r_ctx& rctx, const char* data, uint32_t length);
bool start_decryption(FD_JCR* jcr, r_ctx& rctx);
void verify_signature(FD_JCR* jcr, r_ctx& rctx);
void free_signature(r_ctx& rctx);
void free_session(r_ctx& rctx);

// Decrypts a record behind what is left of the last one. 1: *data is the next packet's content, and drop_packet takes
// it away when it is written; 0: it isn't whole yet; -1 after a message.
int decrypt_data(FD_JCR* jcr, RESTORE_CIPHER_CTX* cipher_ctx, char** data, uint32_t* length);
void drop_packet(RESTORE_CIPHER_CTX* cipher_ctx);

// Writes what the decryption still holds at the file's end. False after a message.
bool flush_cipher(FD_JCR* jcr, BFILE* bfd, uint64* addr, int flags, int32_t stream, RESTORE_CIPHER_CTX* cipher_ctx);
void deallocate_cipher(r_ctx& rctx); // flushes and frees the file's; does nothing without one
void deallocate_fork_cipher(r_ctx& rctx);
