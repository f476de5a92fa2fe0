// The documents that both kinds of store write alike.
#pragma once

#include <functional>
#include <string>

#include "objstore/http.h"
#include "objstore/xml.h"

// Reads the document of a good reply. Any other than one with this root element makes the reply a failure.
void read_document(StoreReply& reply, const char* root, XmlDocument& document);

// Adds the objects of a bucket whose names begin with `prefix`, page by page, as they arrive. `page_size` 0: the store's.
// `send` makes the requests. Returns the last reply.
StoreReply list_objects(const std::function<StoreReply(const StoreRequest&)>& send, const std::string& bucket,
                        const std::string& prefix, int page_size, ObjectList& objects);

// Whether there is any such object. Returns the reply.
StoreReply find_any_object(const std::function<StoreReply(const StoreRequest&)>& send, const std::string& bucket,
                           const std::string& prefix, bool& found);

// The names of the account's buckets, from the reply to a question for the store itself.
void read_bucket_list(StoreReply& reply, BucketList& buckets);

// The request that makes an object of the parts that have been sent. Its good reply is a CompleteMultipartUploadResult.
std::string completion_document(const UpLoadPartList& parts);
