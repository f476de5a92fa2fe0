// Carries the fields of management messages over to rows of the catalog and back.
#include "director/mgmt/tables/rows.h"

#include <strings.h>

#include <algorithm>
#include <set>

#include "lib/core/pool.h"
#include "lib/core/system.h"
#include "lib/messages/report.h"
#include "lib/text/numbers.h"

using google::protobuf::Descriptor;
using google::protobuf::Message;

FieldMap::FieldMap(const Descriptor* message, std::span<const Column> columns) {
    for (int i = 0; i < message->field_count(); i++) {
        auto field = message->field(i);
        auto same = std::ranges::find_if(columns, [&](const Column& column) {
            const char* table_end = strchr(column.name, '.'); // a list may join other tables
            return strcasecmp(table_end ? table_end + 1 : column.name, field->name().c_str()) == 0;
        });
        ASSERT(same != columns.end());
        ASSERT((same->kind == Column::number) == (field->cpp_type() == field->CPPTYPE_INT32));
        pairs_.push_back({field, *same});
    }
}

void FieldMap::to_record(const Message& message, void* record) const {
    const auto* access = message.GetReflection();
    std::string scratch;
    for (const auto& [field, column] : pairs_) {
        char* place = static_cast<char*>(record) + column.offset;
        if (column.kind == Column::number) {
            *reinterpret_cast<int32_t*>(place) = access->GetInt32(message, field);
            continue;
        }
        const char* text = access->GetStringReference(message, field, &scratch).c_str();
        if (column.kind == Column::text) {
            bstrncpy(place, text, static_cast<int>(column.size));
        } else {
            POOLMEM*& buffer = *reinterpret_cast<POOLMEM**>(place);
            buffer = get_pool_memory(PM_MESSAGE);
            pm_strcpy(buffer, text);
        }
    }
}

void FieldMap::to_message(const void* record, Message& message) const {
    const auto* access = message.GetReflection();
    for (const auto& [field, column] : pairs_) {
        const char* place = static_cast<const char*>(record) + column.offset;
        if (column.kind == Column::number) {
            access->SetInt32(&message, field, *reinterpret_cast<const int32_t*>(place));
        } else {
            const char* text = column.kind == Column::text ? place : *reinterpret_cast<POOLMEM* const*>(place);
            access->SetString(&message, field, text ? text : "");
        }
    }
}

bool is_name_free(const char* name, const char* reserved) {
    return strcmp(name, reserved) != 0 && is_name_valid(name);
}

void set_failed_name(Message& reply, const char* name) {
    const Descriptor* type = reply.GetDescriptor();
    for (int i = 0; i < type->field_count(); i++) {
        auto field = type->field(i);
        if (field->cpp_type() == field->CPPTYPE_STRING && field->name() != "sequence")
            return reply.GetReflection()->SetString(&reply, field, name);
    }
}

bool may_be_deleted(const char* kind, const google::protobuf::RepeatedPtrField<std::string>& names, Message& reply) {
    std::set<std::string> going;
    char name[MAX_NAME_LENGTH];
    for (const std::string& text : names) {
        copy_text(name, text);
        going.insert(name);
    }
    for (const std::string& one : going) {
        std::string user = user_of_row(kind, one, going);
        if (user.empty()) continue;
        LOGMSG(AL_ERROR, "%s is needed by %s.", row_name(kind, one.c_str()).c_str(), user.c_str());
        set_failed_name(reply, one.c_str());
        return false;
    }
    return true;
}
