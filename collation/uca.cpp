/*
 * Turns a collation's rules, version and parameters into the weight data that its operations read,
 * and gathers those operations in two handler tables that share one initializer.
 */
#include "collation/uca.hpp"

#include "collation/tailoring.hpp"

namespace collation {
namespace {

const MY_UCA_INFO* my_coll_init_uca(const CHARSET_INFO& collation) {
  using enum enum_uca_ver;
  // The address of the handler table decides, so even an identical copy of the 9.0.0 table would
  // get UCA_V400.
  auto version = collation.collation_handlers == &my_collation_uca_900_handler ? UCA_V900 : UCA_V400;
  const char* rules = collation.tailoring_rules ? collation.tailoring_rules : "";
  const MY_COLL_PARAM params = collation.collation_params ? *collation.collation_params : MY_COLL_PARAM();
  // Each call allocates anew and keeps no pointer here.
  return new MY_UCA_INFO(tailor(rules, version, params));
}

}  // namespace

const CollationHandlerTable my_collation_uca_900_handler = {
    my_coll_init_uca, my_strnncollsp_uca_900, my_strnxfrm_uca_900, my_strnxfrmlen_uca_900, append_equality_key_uca_900};
const CollationHandlerTable my_collation_any_uca_handler = {
    my_coll_init_uca, my_strnncollsp_any_uca, my_strnxfrm_any_uca, my_strnxfrmlen_simple, append_equality_key_any_uca};

}  // namespace collation
