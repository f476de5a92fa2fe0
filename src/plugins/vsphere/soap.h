// Calls to a vSphere server's web service: SOAP over HTTPS at its path "/sdk", in the namespace "urn:vim25". The server's
// certificate and name are checked against the system's authorities; SSL_CERT_FILE may name others.
//
//     POST /sdk    <Envelope><Body><OPERATION xmlns="urn:vim25"><_this type="TYPE">ID</_this>ARGUMENTS</OPERATION>...
//     answer       ...<Body><OPERATIONResponse><returnval>...   or   <Fault><faultcode/><faultstring/>...
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct ManagedObjectReference {
    std::string type, value;
    explicit operator bool() const { return !value.empty(); }
};

// One element of an answer with all that is in it.
struct Element {
    std::string name;
    std::string type;      // what it is said to be (xsi:type), or empty
    std::string reference; // the type of the object that a reference names, or empty
    std::string text;
    std::vector<Element> children;

    const Element* child(std::string_view name) const; // the first of that name, or null
    std::string text_of(std::string_view name) const;  // empty when there is none
    long long number_of(std::string_view name) const;
    bool flag_of(std::string_view name) const;
    ManagedObjectReference as_reference() const { return {reference, text}; }
    std::vector<ManagedObjectReference> references() const; // of an ArrayOfManagedObjectReference

    // As XML again, under another name and with its type.
    void append_as(const char* name, std::string& xml) const;
};

// Arguments of calls.
std::string xml_element(const char* name, std::string_view text); // escaped
std::string xml_flag(const char* name, bool value);
std::string xml_reference(const char* name, const ManagedObjectReference& object);

// One connection with its session. One thread at a time.
class SoapClient {
public:
    SoapClient();
    ~SoapClient();

    // Forgets connection and session; the next calls go to `url`. False when there is no TLS to be had.
    bool reset(const std::string& url);

    // Calls and waits for the answer, however long that takes, as long as the server's host is there and the job goes on.
    // `answer` becomes the element in the body. False after a fault or when there was no answer; fault() says why.
    bool call(const char* operation, const ManagedObjectReference& object, const std::string& arguments,
              Element& answer, bool awaits_task = false);
    const std::string& fault() const { return fault_; }

    // Tells whether the job has been stopped. What waits then is broken off, but for a task, which gets a moment to end; what
    // is called afterwards, to tidy up, has to be answered soon, and after one call that wasn't there is no other.
    void set_stop(std::function<bool()> is_stopped) { is_stopped_ = std::move(is_stopped); }

    // Of the certificate that the server showed and that passed: "AB:CD:..." (SHA-1). Empty before the first call.
    const std::string& fingerprint() const { return fingerprint_; }

private:
    struct Connection;
    std::unique_ptr<Connection> connection_;
    std::function<bool()> is_stopped_ = [] { return false; };
    bool is_given_up_ = false;
    std::string url_, fault_, fingerprint_;
};

// Adds the client's last fault to "/tmp/vm_webservice.log".
void soap_print_fault_ex(const SoapClient& client);
