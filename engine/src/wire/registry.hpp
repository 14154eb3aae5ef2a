#pragma once
// Interfaces. An object behind a std::unique_ptr<Interface> travels with the name of its type in front of its members:
// `{"type":"Limit","offset":null,...}`. The interface brings three things:
//
//   struct PlanNode {
//     static constexpr std::string_view wire_interface = "PlanNode";
//     static void wire_register(wire::Registry<PlanNode>& types);   // one function that names every type:
//                                                                   //   types.add<Limit>(); types.add<Unique>(); ...
//     virtual wire::View wire_view() const = 0;
//   };
//
// A type gets the last one from its base: `struct Limit : wire::Tagged<Limit, PlanNode>`. One that serves many names
// keeps its own and says `return wire::View::of(name, *this);`.

#include <memory>
#include <unordered_map>
#include <vector>

#include "wire/record.hpp"

namespace engine::wire {

/// What an object behind an interface says about itself.
struct View {
  std::string_view type;
  const Description* description;
  const void* record;

  template <Record T>
  static View of(std::string_view type, const T& record) {
    return {type, &describe<T>(), &record};
  }
};

template <class T, class Interface>
struct Tagged : Interface {
  View wire_view() const override { return View::of(describe<T>().name, static_cast<const T&>(*this)); }
};

/// The names of an interface's types.
class TypeNames {
 public:
  void add(std::string_view name);
  /// How many names were added before this one. Fails with all names for one that wasn't.
  size_t find(Reader& in, std::string_view name) const;

 private:
  std::unordered_map<std::string_view, size_t> positions_;
};

/// Makes an object from the name of its type. Filled once, when the first one is read.
template <class Interface>
class Registry {
 public:
  /// A type that goes by its own name.
  template <Record T>
  void add() {
    names_.add(describe<T>().name);
    makers_.push_back({[](const void*) -> std::unique_ptr<Interface> { return std::make_unique<T>(); }, nullptr});
  }
  /// A type that serves many names, each with a row of a table: `T(row)` makes the object. The table must stay.
  template <Record T, class Row>
  void add(std::string_view name, const Row& row) {
    names_.add(name);
    makers_.push_back({[](const void* row) -> std::unique_ptr<Interface> {
                         return std::make_unique<T>(*static_cast<const Row*>(row));
                       },
                       &row});
  }

  static const Registry& get() {
    static const Registry& registry = *new Registry([] {  // never destroyed: workers read until the process is gone
      Registry types;
      Interface::wire_register(types);
      return types;
    }());
    return registry;
  }

  const TypeNames& names() const { return names_; }
  std::unique_ptr<Interface> make(size_t position) const { return makers_[position].make(makers_[position].row); }

 private:
  struct Maker {
    std::unique_ptr<Interface> (*make)(const void* row);
    const void* row;
  };
  TypeNames names_;
  std::vector<Maker> makers_;
};

/// Reads a tagged object in two steps: its type, then its members.
class TaggedObject {
 public:
  TaggedObject(Reader& in, std::string_view interface, const TypeNames& names);
  size_t type() const { return type_; }
  void read_members(const View& made);

 private:
  Reader& in_;
  Entries entries_;
  size_t type_ = 0;
  const char* held_from_ = nullptr;
};

void write_tagged(std::string& out, const View& object);
void debug_tagged(std::string& out, const View& object);

template <class Interface>
requires requires { Interface::wire_interface; }
struct Codec<std::unique_ptr<Interface>> {
  static void read(Reader& in, std::unique_ptr<Interface>& value) {
    const auto& types = Registry<Interface>::get();
    TaggedObject object(in, Interface::wire_interface, types.names());
    value = types.make(object.type());
    object.read_members(value->wire_view());
  }
  static void write(std::string& out, const std::unique_ptr<Interface>& value) {
    write_tagged(out, value->wire_view());
  }
  static void debug(std::string& out, const std::unique_ptr<Interface>& value) {
    debug_tagged(out, value->wire_view());
  }
};

}  // namespace engine::wire
