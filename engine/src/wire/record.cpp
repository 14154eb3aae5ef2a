/*
 * Reads, writes and prints records by walking a Description, whose members each give a key, an
 * offset and the functions for their type. read_record takes an array by position and an object by
 * key, the latter through read_members. Output follows the order of the description.
 */
#include "wire/record.hpp"

#include "error.hpp"
#include "wire/codec.hpp"

namespace engine::wire {

namespace {

/// The member that a key names, or the number of members. Keys mostly come in the order of the members.
size_t find_member(std::span<const Member> members, std::string_view key, size_t expected) {
  if (expected < members.size() && members[expected].key == key) return expected;
  size_t i = 0;
  while (i < members.size() && members[i].key != key) i++;
  return i;
}

// Offsets count bytes, hence the cast to char.
void* place(void* record, const Member& member) { return static_cast<char*>(record) + member.offset; }
const void* place(const void* record, const Member& member) { return static_cast<const char*>(record) + member.offset; }

std::string field(std::string_view problem, std::string_view key) {
  return std::string(problem).append(" field `").append(key).append("`");
}

// Every member needs an element here, even an optional one; end() then rejects surplus elements.
void read_sequence(Reader& in, const Description& description, void* record) {
  Elements elements(in, {});
  for (const Member& member : description.members) {
    if (!elements.next()) {
      in.fail("invalid length " + std::to_string(elements.count()) + ", expected struct " +
              std::string(description.name) + " with " + count_of_elements(description.members.size()));
    }
    member.kind->read(in, place(record, member));
  }
  elements.end();
}

}  // namespace

void read_members(Entries& entries, const Description& description, void* record) {
  Reader& in = entries.reader();
  // The mask has 64 bits, so a description may have at most 64 members.
  uint64_t seen = 0;  // a bit per member
  size_t expected = 0;
  while (entries.next()) {
    size_t i = find_member(description.members, entries.key(), expected);
    if (i == description.members.size()) {
      // An unknown key is passed over with its whole value. `expected` stays as it is, so the next
      // known key can still match at once.
      in.colon();
      in.skip();
      continue;
    }
    const Member& member = description.members[i];
    // Tested before the value is read, so a repeated key can't overwrite the member.
    if (seen >> i & 1) in.fail(field("duplicate", member.key));
    seen |= uint64_t(1) << i;
    in.colon();
    member.kind->read(in, place(record, member));
    expected = i + 1;
  }
  for (const Member& member : description.members) {
    // The lowest bit belongs to the current member, as the mask shifts along with the loop. With
    // three members and `seen` at binary 101, the second is missing. An absent optional member
    // keeps what the record held before.
    if (!(seen & 1) && !member.kind->optional) in.fail(field("missing", member.key));
    seen >>= 1;
  }
}

void read_record(Reader& in, const Description& description, void* record) {
  if (in.peek() == '[') return read_sequence(in, description, record);
  if (in.peek() != '{') in.invalid_type("struct " + std::string(description.name));
  Entries entries(in, {});
  read_members(entries, description, record);
}

// The caller's separator goes before the first member only, then commas follow; nothing is written
// if there are no members.
void write_members(std::string& out, const Description& description, const void* record, std::string_view separator) {
  for (const Member& member : description.members) {
    out += separator;
    separator = ",";
    ((out += '"') += member.key) += "\":";
    member.kind->write(out, place(record, member));
  }
}

void write_record(std::string& out, const Description& description, const void* record) {
  out += '{';
  write_members(out, description, record, "");
  out += '}';
}

void debug_record(std::string& out, std::string_view name, const Description& description, const void* record) {
  out += name;
  std::string_view separator = " { ";
  for (const Member& member : description.members) {
    ((out += separator) += member.key) += ": ";
    member.kind->debug(out, place(record, member));
    separator = ", ";
  }
  // The opening brace comes with the first member, so a record without members prints as its bare
  // name.
  if (!description.members.empty()) out += " }";
}

}  // namespace engine::wire
