// Writes and reads the XML documents that both kinds of object store share.
#include "objstore/documents.h"

// Reads listings and bucket names from XML replies, and writes the document that completes an
// upload in parts. The readers pass their reply through read_document(), which turns a good reply
// with the wrong root into a failure and leaves a failed one as it is, so that the first error is
// the one reported. list_objects() repeats its request with a moving marker until the store no
// longer calls the listing truncated.
void read_document(StoreReply& reply, const char* root, XmlDocument& document) {
    if (!reply.is_good()) return;
    document = XmlDocument(reply.body);
    if (document.root().is(root)) return;
    reply.fail(UNREADABLE, "ParseXmlError", std::string("The store didn't answer with a ") + root + ".");
}

// Names may hold characters that XML can't, so they are asked for in the encoding of addresses.
StoreReply list_objects(const std::function<StoreReply(const StoreRequest&)>& send, const std::string& bucket,
                        const std::string& prefix, int page_size, ObjectList& objects) {
    StoreRequest request{.bucket = bucket, .query = {{"encoding-type", "url"}}};
    if (!prefix.empty()) request.query["prefix"] = prefix;
    if (page_size > 0) request.query["max-keys"] = std::to_string(page_size);
    for (std::string marker;;) {
        StoreReply reply = send(request);
        XmlDocument document;
        read_document(reply, "ListBucketResult", document);
        if (!reply.is_good()) return reply;
        const XmlElement page = document.root();
        const bool is_encoded = page.text_of("EncodingType") == "url";
        // A store that doesn't confirm the encoding has sent plain names; decoding those would
        // turn a "+" into a blank.
        auto name_in = [is_encoded](const std::string& text) { return is_encoded ? url_decode(text) : text; };

        std::string last;
        for (const XmlElement& object : page.children("Contents")) {
            last = name_in(object.text_of("Key"));
            objects.emplace_back(last, object.text_of("Size"));
        }
        if (page.text_of("IsTruncated") != "true") return reply;
        // The next page starts from NextMarker or, where the reply has none, from the last name on
        // this page.
        if (XmlElement next = page.child("NextMarker")) last = name_in(next.text());
        // Without a new marker the same page would be asked for over and over.
        if (last.empty() || last == marker) {
            reply.fail(UNREADABLE, "ParseXmlError", "The listing doesn't get on.");
            return reply;
        }
        request.query["marker"] = marker = last;
    }
}

StoreReply find_any_object(const std::function<StoreReply(const StoreRequest&)>& send, const std::string& bucket,
                           const std::string& prefix, bool& found) {
    StoreReply reply = send({.bucket = bucket, .query = {{"max-keys", "1"}, {"prefix", prefix}}});
    XmlDocument document;
    read_document(reply, "ListBucketResult", document);
    // False for a failed reply too, so `found` means something only when the reply is good.
    found = reply.is_good() && document.root().child("Contents");
    return reply;
}

void read_bucket_list(StoreReply& reply, BucketList& buckets) {
    XmlDocument document;
    read_document(reply, "ListAllMyBucketsResult", document);
    for (const XmlElement& bucket : document.root().child("Buckets").children("Bucket")) {
        buckets.push_back(bucket.text_of("Name"));
    }
}

std::string completion_document(const UpLoadPartList& parts) {
    std::string text = "<CompleteMultipartUpload>";
    for (const UpLoadPartInfo& part : parts) {
        text += "<Part><PartNumber>" + part.getPartNum() + "</PartNumber><ETag>" + xml_escape(part.getEtag()) +
                "</ETag></Part>";
    }
    return text + "</CompleteMultipartUpload>";
}
