// The values that callers exchange with the object-store clients: accounts, outcomes, listings, ranges, attributes. Both
// clients use the same ones.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <queue>
#include <string>
#include <utility>
#include <vector>

// Asked about once a second while a request runs, on the thread that made the request. True ends the request as failed.
using StopCheck = std::function<bool()>;

using ParamMap = std::map<std::string, std::string>;
using MetaInfoMap = ParamMap; // names of HTTP headers to their values, "Content-Length" written like this
using StringList = std::vector<std::string>;
using BucketList = StringList;

// An account of a store. The secret is never logged.
class OssUserInfo {
public:
    // `endpoint`: the store's host name or address, with a port where it isn't the usual one. "http://" or "https://"
    // before it chooses the protocol.
    OssUserInfo(std::string endpoint, std::string key_id, std::string key_secret)
        : m_szEndPoint(std::move(endpoint)), m_szKeyId(std::move(key_id)), m_szKeySecret(std::move(key_secret)) {}
    const std::string& getEndPoint() const { return m_szEndPoint; }
    const std::string& getKeyId() const { return m_szKeyId; }
    const std::string& getKeySecret() const { return m_szKeySecret; }

private:
    std::string m_szEndPoint, m_szKeyId, m_szKeySecret;
};

// What became of the last request of an operation. A reply replaces only what it names, so a record that serves several
// calls may still hold the message of an earlier one.
class HttpStatus {
public:
    HttpStatus() = default;
    HttpStatus(int status, std::string code, std::string message, std::string request_id, std::string function)
        : m_nStatusCode(status), m_szErrorCode(std::move(code)), m_szErrorMsg(std::move(message)),
          m_szReqId(std::move(request_id)), m_szFuncName(std::move(function)) {}
    int getStatusCode() const { return m_nStatusCode; } // that of HTTP; negative: there was no usable reply
    const std::string& getErrorCode() const { return m_szErrorCode; }
    const std::string& getErrorMsg() const { return m_szErrorMsg; }
    const std::string& getReqId() const { return m_szReqId; } // by which the store's owner finds the request
    const std::string& getFuncName() const { return m_szFuncName; }
    void setStatusCode(int status) { m_nStatusCode = status; }
    void setErrorCode(std::string code) { m_szErrorCode = std::move(code); }
    void setErrorMsg(std::string message) { m_szErrorMsg = std::move(message); }
    void setReqId(std::string request_id) { m_szReqId = std::move(request_id); }
    void setFuncName(std::string function) { m_szFuncName = std::move(function); }

private:
    int m_nStatusCode = 0;
    std::string m_szErrorCode, m_szErrorMsg, m_szReqId, m_szFuncName;
};

// One object of a listing.
class ObjectInfo {
public:
    ObjectInfo(std::string key, std::string size) : m_szKey(std::move(key)), m_szSize(std::move(size)) {}
    const std::string& getKey() const { return m_szKey; }
    const std::string& getSize() const { return m_szSize; } // bytes, in decimal

private:
    std::string m_szKey, m_szSize;
};
using ObjectList = std::vector<ObjectInfo>;

// Some bytes of an object or of a file.
struct BlockInfo {
    int64_t file_pos;   // the first byte
    int64_t file_last;  // the last byte that a read wants; the end of what an upload sends, which is one more
    int32_t file_index; // counted from 1: the number of the part in an upload
};
using BlockList = std::queue<BlockInfo>;

// A rule by which a bucket's objects expire.
class BucketLifeCycle {
public:
    static constexpr int NO_DAYS = 2147483647;

    // `prefix`: empty for the whole bucket. `days`: NO_DAYS when `date` says when objects expire.
    BucketLifeCycle(std::string id, std::string prefix, std::string status, int days, std::string date)
        : m_szId(std::move(id)), m_szPrefix(std::move(prefix)), m_szStatus(std::move(status)), m_nDays(days),
          m_szDate(std::move(date)) {}
    const std::string& getId() const { return m_szId; }
    const std::string& getPrefix() const { return m_szPrefix; }
    const std::string& getStatus() const { return m_szStatus; } // "Enabled" or "Disabled"
    int getDay() const { return m_nDays; }
    const std::string& getDate() const { return m_szDate; }

private:
    std::string m_szId, m_szPrefix, m_szStatus;
    int m_nDays;
    std::string m_szDate;
};
using BucketLifeCycleList = std::vector<BucketLifeCycle>;

// What a new bucket is to be like.
class BucketAttr {
public:
    // `acl`: who may use it without a key: 0 nobody, 1 all may read, 2 all may read and write.
    BucketAttr(int acl, BucketLifeCycleList rules) : m_nAcl(acl), m_lifeCycleList(std::move(rules)) {}
    int& getAcl() { return m_nAcl; }
    BucketLifeCycleList& getLifeCycleList() { return m_lifeCycleList; }

private:
    int m_nAcl;
    BucketLifeCycleList m_lifeCycleList;
};

// What an uploaded object is to be like.
class ObjectAttr {
public:
    ObjectAttr() = default;
    ObjectAttr(std::string meta, std::string type) : m_szMeta(std::move(meta)), m_szType(std::move(type)) {}
    const std::string& getMeta() const { return m_szMeta; } // never sent
    const std::string& getType() const { return m_szType; } // content type

private:
    std::string m_szMeta, m_szType;
};

// One part that a store holds for an upload.
class UpLoadPartInfo {
public:
    UpLoadPartInfo(std::string etag, std::string part_number)
        : m_szEtag(std::move(etag)), m_szPartNum(std::move(part_number)) {}
    const std::string& getEtag() const { return m_szEtag; }
    const std::string& getPartNum() const { return m_szPartNum; }

private:
    std::string m_szEtag, m_szPartNum;
};
using UpLoadPartList = std::vector<UpLoadPartInfo>;
