// Signed and encrypted files of a restore: the signature and session records, the decryption of data records, and the
// check of a restored file against its signature.
#include <cstring>
#include <utility>

#include "filed/restore/restore.h"
#include "lib/core/memory.h"
#include "lib/core/pool.h"
#include "lib/messages/report.h"
#include "lib/text/codec.h"

// Keeps a file's session, cipher, undelivered plain bytes and signature between its records, in
// r_ctx and in the job's running digest. decode_session has to come before start_decryption, which
// makes the cipher that decrypt_data uses; drop_packet follows once a packet is written. At the
// end of the file the deallocating functions flush the cipher through write_record. They must run
// before verify_signature, because the flushed bytes go into the digest too.
static constexpr int32_t PACKET_HEAD = 4;

void free_signature(r_ctx& rctx) {
    crypto_sign_free(rctx.sig);
    rctx.sig = nullptr;
}

void free_session(r_ctx& rctx) {
    crypto_session_free(rctx.cs);
    rctx.cs = nullptr;
}

static void free_digest(FD_JCR* jcr) {
    crypto_digest_free(jcr->crypto.digest);
    jcr->crypto.digest = nullptr;
}

// --- Signature and session records ----------------------------------------------------------------------------------

void decode_signature(FD_JCR* jcr, r_ctx& rctx, const char* data, uint32_t length) {
    // A second signature for one file is not decoded, and the first is dropped with it, so
    // verify_signature then finds none. While no file is being extracted, a signature is ignored
    // without a message.
    if (rctx.sig) {
        Jmsg(jcr, M_ERROR, 0, "Unexpected cryptographic signature data stream.\n");
        free_signature(rctx);
    } else if (rctx.extract) {
        rctx.sig = crypto_sign_decode(jcr, reinterpret_cast<const uint8_t*>(data), length);
        if (!rctx.sig) Jmsg(jcr, M_ERROR, 0, "Failed to decode message signature for %s\n", jcr->last_fname);
    }
}

static void report_session_error(FD_JCR* jcr, crypto_error_t error) {
    const char* text;
    switch (error) {
    case CRYPTO_ERROR_NOSIGNER: text = "Signer not found. Decryption failed.\n"; break;
    case CRYPTO_ERROR_NORECIPIENT: text = "Missing private key required to decrypt encrypted backup data.\n"; break;
    case CRYPTO_ERROR_INVALID_DIGEST: text = "Unsupported digest algorithm. Decrypt failed.\n"; break;
    case CRYPTO_ERROR_INVALID_CRYPTO: text = "Unsupported encryption algorithm. Decrypt failed.\n"; break;
    case CRYPTO_ERROR_DECRYPTION: text = "Decrypt of the session key failed.\n"; break;
    default:
        Jmsg(jcr, M_ERROR, 0, "An error=%d occurred while decoding encrypted session data stream: ERR=%s\n", error,
             crypto_strerror(error));
        return;
    }
    Jmsg(jcr, M_ERROR, 0, "%s", text);
}

bool decode_session(FD_JCR* jcr, r_ctx& rctx, const char* data, uint32_t length) {
    if (rctx.cs) {
        Jmsg(jcr, M_ERROR, 0, "Unexpected cryptographic session data stream.\n");
        return false;
    }
    if (!jcr->crypto.pki_recipients) {
        Jmsg(jcr, M_ERROR, 0, "No private decryption keys have been defined to decrypt encrypted backup data.\n");
        return false;
    }
    // The digest of an earlier file goes first, so that only this file's bytes are in the new one.
    // For a SHA1 signature, check_signature can use it without reading the file again.
    free_digest(jcr);
    jcr->crypto.digest = crypto_digest_new(jcr, CRYPTO_DIGEST_SHA1); // the data writer feeds it
    if (!jcr->crypto.digest) {
        Jmsg(jcr, M_FATAL, 0, "Could not create digest.\n");
        return false;
    }
    crypto_error_t error =
        crypto_session_decode(reinterpret_cast<const uint8_t*>(data), length, jcr->crypto.pki_recipients, &rctx.cs);
    if (error == CRYPTO_ERROR_NONE) return true;
    report_session_error(jcr, error);
    return false;
}

bool start_decryption(FD_JCR* jcr, r_ctx& rctx) {
    // The cipher's state runs on from record to record, so later calls must keep it: a new one
    // would start afresh in the middle of the data.
    if (rctx.cipher_ctx.cipher) return true;
    if (!rctx.cs) {
        Jmsg(jcr, M_ERROR, 0, "Missing encryption session data stream for %s\n", jcr->last_fname);
        return false;
    }
    rctx.cipher_ctx.cipher = crypto_cipher_new(rctx.cs, false, &rctx.cipher_ctx.block_size);
    if (rctx.cipher_ctx.cipher) return true;
    Jmsg(jcr, M_ERROR, 0, "Failed to initialize decryption context for %s\n", jcr->last_fname);
    free_session(rctx);
    return false;
}

// --- Decryption -----------------------------------------------------------------------------------------------------

static uint8_t* room_behind(RESTORE_CIPHER_CTX* ctx, uint32_t length) {
    // An update can give out more than it takes in, since the cipher may hold part of a block from
    // before. With 10 bytes kept, a record of 100 and blocks of 16, 126 bytes are needed. Growing
    // may move the buffer, which ends earlier pointers into it.
    const int32_t needed = ctx->buf_len + static_cast<int32_t>(length + ctx->block_size);
    if (!ctx->buf) ctx->buf = get_memory(needed);
    ctx->buf = check_pool_memory_size(ctx->buf, needed);
    return reinterpret_cast<uint8_t*>(ctx->buf) + ctx->buf_len;
}

// Reads the length in front of the packet once it has arrived. 1: the packet is whole; 0: not yet; -1: no packet is
// that long.
static int look_at_packet(RESTORE_CIPHER_CTX* ctx) {
    // packet_len stays set while the packet is incomplete, so its length is read once. A length of
    // 1000 gives 1004, and the answer is 0 until buf_len reaches that.
    if (ctx->packet_len == 0 && ctx->buf_len >= PACKET_HEAD) {
        auto* cursor = reinterpret_cast<uint8_t*>(ctx->buf);
        const uint32_t length = unserial_uint32(&cursor);
        // Tested before the cast: a damaged length such as 0xF0000000 would become a negative
        // packet_len, and the packet would never count as whole.
        if (length > MAX_SEND_LENGTH) return -1;
        ctx->packet_len = static_cast<int32_t>(length) + PACKET_HEAD;
    }
    return ctx->packet_len > 0 && ctx->buf_len >= ctx->packet_len;
}

int decrypt_data(FD_JCR* jcr, RESTORE_CIPHER_CTX* ctx, char** data, uint32_t* length) {
    uint32_t decrypted = 0;
    // Only the packet at the start of the buffer is given out, so one record yields one at most.
    // Further whole packets wait there for the next record or for flush_cipher.
    uint8_t* place = room_behind(ctx, *length);
    bool ok = crypto_cipher_update(ctx->cipher, reinterpret_cast<uint8_t*>(*data), *length, place, &decrypted);
    if (ok) ctx->buf_len += static_cast<int32_t>(decrypted);
    const int status = ok ? look_at_packet(ctx) : -1;
    if (status < 0) Jmsg(jcr, M_FATAL, 0, "Decryption error\n");
    if (status <= 0) return status;
    *data = ctx->buf + PACKET_HEAD;
    *length = static_cast<uint32_t>(ctx->packet_len - PACKET_HEAD);
    return 1;
}

void drop_packet(RESTORE_CIPHER_CTX* ctx) {
    // The content given out by decrypt_data lies in this buffer, so it must be written before this
    // runs. With buf_len 1500 and packet_len 1004, the last 496 bytes move to the start, where
    // look_at_packet reads the next length.
    ctx->buf_len -= ctx->packet_len;
    if (ctx->buf_len > 0) memmove(ctx->buf, ctx->buf + ctx->packet_len, static_cast<size_t>(ctx->buf_len));
    ctx->packet_len = 0;
}

bool flush_cipher(FD_JCR* jcr, BFILE* bfd, uint64* addr, int flags, int32_t stream, RESTORE_CIPHER_CTX* ctx) {
    uint32_t decrypted = 0;
    bool ok = crypto_cipher_finalize(ctx->cipher, room_behind(ctx, 0), &decrypted);
    if (ok) ctx->buf_len += static_cast<int32_t>(decrypted);
    // Several whole packets can be waiting here. Each takes the same steps as one from a record,
    // with its position, expansion and digest.
    while (ok && look_at_packet(ctx) > 0) {
        auto length = static_cast<uint32_t>(ctx->packet_len - PACKET_HEAD);
        if (write_record(jcr, bfd, addr, flags, stream, ctx->buf + PACKET_HEAD, &length) != 0) return false;
        *addr += length;
        drop_packet(ctx);
    }
    // Bytes left over are the beginning of a packet whose end never came, so the file is
    // incomplete even when the cipher itself ended well.
    if (ok && ctx->buf_len == 0) return true;
    // The end of the file's data is damaged or missing.
    Jmsg(jcr, M_ERROR, 0, "Decryption error. buf_len=%d decrypt_len=%d on file %s\n", ctx->buf_len, decrypted,
         jcr->last_fname);
    return false;
}

static void free_cipher(RESTORE_CIPHER_CTX* ctx) {
    // The context is cleared as a whole afterwards: the null cipher makes another deallocation
    // return at once and lets start_decryption make a new one for the next file.
    crypto_cipher_free(ctx->cipher);
    free_and_null_pool_memory(ctx->buf);
    *ctx = {};
}

void deallocate_cipher(r_ctx& rctx) {
    if (!rctx.cipher_ctx.cipher) return;
    // What the cipher still holds can be written only while the file is open, so this has to come
    // before its handle is closed. comp_stream is passed because the current record may already be
    // of another kind.
    if (is_bopen(&rctx.bfd)) {
        flush_cipher(fd(rctx.jcr), &rctx.bfd, &rctx.fileAddr, rctx.flags, rctx.comp_stream, &rctx.cipher_ctx);
    }
    free_cipher(&rctx.cipher_ctx);
}

void deallocate_fork_cipher(r_ctx& rctx) {
    if (!rctx.fork_cipher_ctx.cipher) return;
    if (is_bopen(&rctx.forkbfd)) {
        flush_cipher(fd(rctx.jcr), &rctx.forkbfd, &rctx.fork_addr, rctx.fork_flags, rctx.comp_stream,
                     &rctx.fork_cipher_ctx);
    }
    free_cipher(&rctx.fork_cipher_ctx);
}

// --- Checking a restored file ---------------------------------------------------------------------------------------

// Digests the restored file for find_one_file, into the job's running digest.
static int do_file_digest(JCR* jcr, FF_PKT* ff, bool) {
    return digest_file(jcr, ff, fd(jcr)->crypto.digest);
}

static bool is_digest_computed(FD_JCR* jcr) {
    // The count is put back below, so that reading the file for its digest leaves the job's
    // restored bytes as they were.
    const uint64 bytes = jcr->JobBytes;
    jcr->ff->flags |= FO_NO_HARDLINKS; // another name of the same file may have been looked at before
    const bool ok = find_one_file(jcr, jcr->ff, do_file_digest, jcr->last_fname, NO_DEVICE, true) == 0;
    jcr->JobBytes = bytes;
    if (!ok) Jmsg(jcr, M_ERROR, 0, "Digest one file failed for file: %s\n", jcr->last_fname);
    return ok;
}

// Checks the signature with a signer's key whose part of it was found. `digest` is an empty one of the signed kind.
static void check_signature(FD_JCR* jcr, r_ctx& rctx, X509_KEYPAIR* signer, crypto_digest_t type, DIGEST*& digest) {
    // The digest that decode_session started is SHA1 and can't serve another kind. Once it is
    // freed, the empty digest takes its place and the file is read again to fill it. The swap
    // leaves null in `digest`, so the caller doesn't free the one in use.
    if (type != CRYPTO_DIGEST_SHA1) free_digest(jcr);
    if (!jcr->crypto.digest) { // the data writer had none of this kind to feed
        std::swap(jcr->crypto.digest, digest);
        if (!is_digest_computed(jcr)) return free_digest(jcr);
    }
    crypto_error_t error = crypto_sign_verify(rctx.sig, signer, jcr->crypto.digest);
    free_digest(jcr);
    if (error == CRYPTO_ERROR_NONE) {
        DMSG(50, "Signature good on %s\n", jcr->last_fname);
    } else {
        Jmsg(jcr, M_ERROR, 0, "Signature validation failed for file %s: ERR=%s\n", jcr->last_fname,
             crypto_strerror(error));
    }
}

void verify_signature(FD_JCR* jcr, r_ctx& rctx) {
    if (!jcr->crypto.pki_sign) return;
    if (!rctx.sig) {
        // A file of another type may lack a signature without a message.
        if (rctx.type == FT_REGE || rctx.type == FT_REG || rctx.type == FT_RAW) {
            Jmsg(jcr, M_ERROR, 0, "Missing cryptographic signature for %s\n", jcr->last_fname);
        }
        return;
    }
    // The signers' keys are tried in turn. Only CRYPTO_ERROR_NOSIGNER leads on to the next one;
    // every other result, good or bad, settles the matter.
    for (X509_KEYPAIR* signer : items_of<X509_KEYPAIR>(jcr->crypto.pki_signers)) {
        crypto_digest_t type = CRYPTO_DIGEST_NONE;
        DIGEST* digest = nullptr;
        crypto_error_t error = crypto_sign_get_digest(rctx.sig, jcr->crypto.pki_keypair, type, &digest);
        if (error == CRYPTO_ERROR_NONE) {
            check_signature(jcr, rctx, signer, type, digest);
        } else if (error != CRYPTO_ERROR_NOSIGNER) {
            Qmsg(jcr, M_ERROR, 0, "Signature validation failed for %s: %s\n", jcr->last_fname, crypto_strerror(error));
        }
        crypto_digest_free(digest);
        if (error != CRYPTO_ERROR_NOSIGNER) return;
    }
    DMSG(50, "Could not find a valid public key for signature on %s\n", jcr->last_fname);
}
