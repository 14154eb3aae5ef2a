/*
 * Compares, prints and decodes expression trees.
 */
#include "scalar/scalar.hpp"

namespace engine {

// Shared trees are equal at once by pointer; a null expression equals only another null.
bool operator==(const Expr& a, const Expr& b) { return a.get() == b.get() || (a && b && a->equal(*b)); }

std::string ScalarNode::debug_text() const {
  std::string text;
  wire::debug_tagged(text, wire_view());
  return text;
}

}  // namespace engine

void engine::wire::Codec<engine::Expr>::read(Reader& in, Expr& value) {
  std::unique_ptr<ScalarNode> node;
  Codec<std::unique_ptr<ScalarNode>>::read(in, node);
  value = Expr(std::move(node));
}
