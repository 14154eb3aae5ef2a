// Building of queries by calls.

#include "host/server.hpp"

namespace host {

Term::Term(Query subselect) : kind(Subselect), subselect(std::make_shared<const Query>(std::move(subselect))) {}

Term col(std::string name) { return {Term::Column, std::move(name)}; }

Term literal(std::string value, std::string type) {
  Term term(Term::Literal, std::move(value));
  term.type = std::move(type);
  return term;
}

Term null(std::string type) {
  Term term(Term::Null, "");
  term.type = std::move(type);
  return term;
}

Term param(int number, std::string type) {
  Term term(Term::Parameter, std::to_string(number));
  term.type = std::move(type);
  return term;
}

Term op(Term left, std::string name, Term right) {
  return {Term::Operator, std::move(name), {std::move(left), std::move(right)}};
}

Term call(std::string function, Term argument) { return {Term::Function, std::move(function), {std::move(argument)}}; }

Term is_null(Term value) { return {Term::IsNull, "", {std::move(value)}}; }
Term negate(Term condition) { return {Term::Not, "", {std::move(condition)}}; }
Term every(std::vector<Term> conditions) { return {Term::And, "", std::move(conditions)}; }
Term any(std::vector<Term> conditions) { return {Term::Or, "", std::move(conditions)}; }
Term coalesce(std::vector<Term> values) { return {Term::Coalesce, "", std::move(values)}; }

Query& Query::from(std::string table, std::string alias) {
  sources.push_back({std::move(table), std::move(alias), nullptr});
  return *this;
}

Query& Query::from(Query subquery, std::string alias) {
  sources.push_back({"", std::move(alias), std::make_shared<const Query>(std::move(subquery))});
  return *this;
}

Query& Query::select(std::string column) {
  std::string name = column.substr(column.rfind('.') + 1);
  return select(col(std::move(column)), std::move(name));
}

Query& Query::select(Term value, std::string name) {
  outputs.push_back({std::move(value), std::move(name)});
  return *this;
}

Query& Query::where(Term condition) {
  conditions.push_back(std::move(condition));
  return *this;
}

}  // namespace host
