// The web-service calls of soap.h, over libcurl and libxml2.
#include "plugins/vsphere/soap.h"

#include <curl/curl.h>
#include <fcntl.h>
#include <libxml/parser.h>
#include <openssl/pem.h>
#include <openssl/x509.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <cstring>

static const long CONNECT_SECONDS = 60;
static const long KEEPALIVE_SECONDS = 60; // until the first probe of a silent connection, and between probes

// How long a server may take to answer once the job has been stopped.
struct Patience {
    std::chrono::seconds call, task;
};
static constexpr Patience WAITING_BEFORE{std::chrono::seconds(0), std::chrono::minutes(1)},
    TIDYING_UP{std::chrono::seconds(20), std::chrono::minutes(10)};

// --- Elements -----------------------------------------------------------------------------------------------------------

const Element* Element::child(std::string_view name) const {
    for (const Element& each : children) {
        if (each.name == name) return &each;
    }
    return nullptr;
}

std::string Element::text_of(std::string_view name) const {
    const Element* found = child(name);
    return found ? found->text : "";
}

long long Element::number_of(std::string_view name) const {
    return atoll(text_of(name).c_str());
}

bool Element::flag_of(std::string_view name) const {
    std::string value = text_of(name);
    return value == "true" || value == "1";
}

std::vector<ManagedObjectReference> Element::references() const {
    std::vector<ManagedObjectReference> found;
    for (const Element& each : children) {
        if (!each.text.empty()) found.push_back(each.as_reference());
    }
    return found;
}

static void append_escaped(std::string& xml, std::string_view text) {
    for (char character : text) {
        switch (character) {
        case '&': xml += "&amp;"; break;
        case '<': xml += "&lt;"; break;
        case '>': xml += "&gt;"; break;
        case '"': xml += "&quot;"; break;
        default: xml += character;
        }
    }
}

void Element::append_as(const char* as, std::string& xml) const {
    xml += std::string("<") + as;
    if (!type.empty()) xml += " xsi:type=\"" + type + "\"";
    if (!reference.empty()) xml += " type=\"" + reference + "\"";
    xml += ">";
    if (children.empty()) append_escaped(xml, text);
    for (const Element& each : children) each.append_as(each.name.c_str(), xml);
    xml += std::string("</") + as + ">";
}

std::string xml_element(const char* name, std::string_view text) {
    std::string xml = std::string("<") + name + ">";
    append_escaped(xml, text);
    return xml + "</" + name + ">";
}

std::string xml_flag(const char* name, bool value) {
    return xml_element(name, value ? "true" : "false");
}

std::string xml_reference(const char* name, const ManagedObjectReference& object) {
    Element element;
    element.reference = object.type;
    element.text = object.value;
    std::string xml;
    element.append_as(name, xml);
    return xml;
}

// --- Answers --------------------------------------------------------------------------------------------------------------

static std::string attribute(xmlNode* node, const char* name, bool is_of_schema) {
    static const char SCHEMA[] = "http://www.w3.org/2001/XMLSchema-instance";
    auto* wanted = reinterpret_cast<const xmlChar*>(name);
    xmlChar* value = is_of_schema ? xmlGetNsProp(node, wanted, reinterpret_cast<const xmlChar*>(SCHEMA))
                                  : xmlGetNoNsProp(node, wanted);
    std::string text = value ? reinterpret_cast<char*>(value) : "";
    xmlFree(value);
    return text;
}

static void read_element(xmlNode* node, Element& element) {
    element.name = reinterpret_cast<const char*>(node->name);
    element.type = attribute(node, "type", true);
    element.type.erase(0, element.type.find(':') + 1);
    element.reference = attribute(node, "type", false);
    for (xmlNode* each = node->children; each; each = each->next) {
        if (each->type == XML_ELEMENT_NODE)
            read_element(each, element.children.emplace_back());
        else if (each->type == XML_TEXT_NODE || each->type == XML_CDATA_SECTION_NODE)
            element.text += reinterpret_cast<const char*>(each->content);
    }
    if (!element.children.empty()) element.text.clear(); // blanks between them
}

// The element in the envelope's body. False when this is no envelope.
static bool read_answer(const std::string& text, Element& answer) {
    xmlDoc* document = xmlReadMemory(text.data(), static_cast<int>(text.size()), nullptr, nullptr,
                                     XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING);
    if (!document) return false;
    Element envelope;
    // No answer has a DOCTYPE, whose entities could make gigabytes out of a few lines.
    xmlNode* root = document->intSubset ? nullptr : xmlDocGetRootElement(document);
    if (root) read_element(root, envelope);
    xmlFreeDoc(document);
    const Element* body = envelope.child("Body");
    if (!body || body->children.empty()) return false;
    answer = body->children[0];
    return true;
}

// --- The connection ---------------------------------------------------------------------------------------------------------

struct SoapClient::Connection {
    Connection() {
        headers = curl_slist_append(nullptr, "Content-Type: text/xml; charset=utf-8");
        headers = curl_slist_append(headers, "SOAPAction: \"urn:vim25/5.5\"");
        headers = curl_slist_append(headers, "Expect:");
    }
    ~Connection() {
        curl_easy_cleanup(curl);
        curl_slist_free_all(headers);
    }
    CURL* curl = nullptr;
    curl_slist* headers;
};

static size_t add_text(const char* data, size_t size, size_t count, void* text) {
    static_cast<std::string*>(text)->append(data, size * count);
    return size * count;
}

// Looks at the job during one call. curl asks about once a second, also while nothing comes.
class StopWatch {
public:
    StopWatch(const std::function<bool()>& is_stopped, std::chrono::seconds patience)
        : is_stopped_(is_stopped), patience_(patience) {}
    static int look(void* watch, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
        return static_cast<StopWatch*>(watch)->is_over();
    }

private:
    bool is_over() {
        const auto now = std::chrono::steady_clock::now();
        if (!is_stopped_()) return false;
        if (!is_seen_) end_ = now + patience_;
        is_seen_ = true;
        return now >= end_;
    }

    const std::function<bool()>& is_stopped_;
    const std::chrono::seconds patience_;
    bool is_seen_ = false;
    std::chrono::steady_clock::time_point end_;
};

SoapClient::SoapClient() : connection_(new Connection) {}
SoapClient::~SoapClient() = default;

bool SoapClient::reset(const std::string& url) {
    url_ = url;
    fault_.clear();
    fingerprint_.clear();
    curl_easy_cleanup(connection_->curl);
    CURL* curl = connection_->curl = curl_easy_init();
    if (!curl) return false;
    curl_easy_setopt(curl, CURLOPT_URL, url.c_str());
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "https");
    curl_easy_setopt(curl, CURLOPT_HTTPHEADER, connection_->headers);
    curl_easy_setopt(curl, CURLOPT_COOKIEFILE, ""); // cookies carry the session
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, CONNECT_SECONDS);
    curl_easy_setopt(curl, CURLOPT_TCP_KEEPALIVE, 1L); // a task may take hours, a dead host must not
    curl_easy_setopt(curl, CURLOPT_TCP_KEEPIDLE, KEEPALIVE_SECONDS);
    curl_easy_setopt(curl, CURLOPT_TCP_KEEPINTVL, KEEPALIVE_SECONDS);
    curl_easy_setopt(curl, CURLOPT_CERTINFO, 1L);
    if (const char* authorities = getenv("SSL_CERT_FILE")) curl_easy_setopt(curl, CURLOPT_CAINFO, authorities);
    curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, add_text);
    curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, StopWatch::look);
    curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
    return true;
}

// Of the server's own certificate, the first that it showed.
static std::string read_fingerprint(CURL* curl) {
    curl_certinfo* shown = nullptr;
    if (curl_easy_getinfo(curl, CURLINFO_CERTINFO, &shown) != CURLE_OK || !shown || shown->num_of_certs < 1) return "";
    std::string fingerprint;
    for (curl_slist* line = shown->certinfo[0]; line; line = line->next) {
        if (strncmp(line->data, "Cert:", 5) != 0) continue;
        BIO* text = BIO_new_mem_buf(line->data + 5, -1);
        X509* certificate = PEM_read_bio_X509(text, nullptr, nullptr, nullptr);
        BIO_free(text);
        unsigned char digest[EVP_MAX_MD_SIZE];
        unsigned size = 0;
        if (certificate && X509_digest(certificate, EVP_sha1(), digest, &size) == 1) {
            char byte[4];
            for (unsigned at = 0; at < size; at++)
                fingerprint.append(byte,
                                   static_cast<size_t>(snprintf(byte, sizeof byte, at ? ":%02X" : "%02X", digest[at])));
        }
        X509_free(certificate);
    }
    return fingerprint;
}

bool SoapClient::call(const char* operation, const ManagedObjectReference& object, const std::string& arguments,
                      Element& answer, bool awaits_task) {
    fault_ = "not connected";
    CURL* curl = connection_->curl;
    if (!curl || is_given_up_) return false;
    std::string request = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>"
                          "<soapenv:Envelope xmlns:soapenv=\"http://schemas.xmlsoap.org/soap/envelope/\" "
                          "xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\"><soapenv:Body><" +
                          std::string(operation) + " xmlns=\"urn:vim25\">" + xml_reference("_this", object) +
                          arguments + "</" + operation + "></soapenv:Body></soapenv:Envelope>";
    std::string text;
    char error[CURL_ERROR_SIZE] = "";
    curl_easy_setopt(curl, CURLOPT_POSTFIELDS, request.c_str());
    curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.size()));
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, &text);
    curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, error);
    const bool tidies_up = is_stopped_();
    const Patience& patience = tidies_up ? TIDYING_UP : WAITING_BEFORE;
    StopWatch watch(is_stopped_, awaits_task ? patience.task : patience.call);
    curl_easy_setopt(curl, CURLOPT_XFERINFODATA, &watch);
    CURLcode result = curl_easy_perform(curl);
    curl_easy_setopt(curl, CURLOPT_ERRORBUFFER, nullptr);
    is_given_up_ = tidies_up && result == CURLE_ABORTED_BY_CALLBACK;
    if (result != CURLE_OK) {
        fault_ = std::string(operation) + ": " + (*error ? error : curl_easy_strerror(result));
        return false;
    }
    if (fingerprint_.empty()) fingerprint_ = read_fingerprint(curl);
    if (!read_answer(text, answer)) {
        long status = 0;
        curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
        fault_ = std::string(operation) + ": no SOAP answer, HTTP status " + std::to_string(status);
        return false;
    }
    if (answer.name == "Fault") {
        fault_ = std::string(operation) + ": " + answer.text_of("faultcode") + " " + answer.text_of("faultstring");
        return false;
    }
    fault_.clear();
    return true;
}

// Everybody may write to that folder: only a plain file of its own is used, never through a link.
void soap_print_fault_ex(const SoapClient& client) {
    int file =
        open("/tmp/vm_webservice.log", O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600);
    if (file < 0) return;
    struct stat status;
    std::string line = "Error: " + client.fault() + "\n";
    bool is_ours =
        fstat(file, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == geteuid() && status.st_nlink == 1;
    if (is_ours && write(file, line.data(), line.size()) < 0) {
    } // nowhere to say so
    close(file);
}
