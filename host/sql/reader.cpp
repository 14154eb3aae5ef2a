// Recursive descent: a function for each thing that can be read, and for each level of precedence.

#include "host/sql/reader.hpp"

#include "host/sql/tokens.hpp"

namespace host {
namespace {

using Words = std::initializer_list<std::string_view>;

class Reader {
 public:
  explicit Reader(std::string_view sql) : tokens_(tokenize(sql)) {}

  Select statement() {
    Select result = query();
    accept(";");
    take(Token::End);
    return result;
  }

 private:
  // ---- tokens ----

  const Token& peek(size_t ahead = 0) const { return tokens_[std::min(at_ + ahead, tokens_.size() - 1)]; }

  bool sees(Words words, size_t ahead = 0) const {
    const Token& token = peek(ahead);
    for (std::string_view word : words)
      if (token.text == word) return token.kind == Token::Keyword || token.kind == Token::Sign;
    return false;
  }

  bool accept(std::string_view word) {
    bool there = sees({word});
    at_ += there;
    return there;
  }

  void expect(std::string_view word) {
    if (!accept(word)) syntax_error(peek());
  }

  std::string take(Token::Kind kind) {
    if (peek().kind != kind) syntax_error(peek());
    return tokens_[at_++].text;
  }

  std::string alias() { return accept("as") || peek().kind == Token::Name ? take(Token::Name) : ""; }

  /// Whether a parenthesis opens a query, and not an expression or a join that begins with one.
  bool sees_subselect(size_t ahead = 0) const {
    if (!sees({"("}, ahead++)) return false;
    if (sees({"select"}, ahead)) return true;
    if (!sees_subselect(ahead)) return false;
    int depth = 0;
    do depth += sees({"("}, ahead) - sees({")"}, ahead);
    while (peek(++ahead).kind != Token::End && depth > 0);
    return sees({"union", "order", "limit", "offset", ")"}, ahead);
  }

  // ---- queries ----

  Select query() {
    Select result = select();
    while (accept("union")) {
      Select both;
      both.all = accept("all");
      both.sides = {std::move(result), select()};
      result = std::move(both);
    }
    if (result.order_by.empty() && accept("order")) {
      expect("by");
      do result.order_by.push_back(order_key());
      while (accept(","));
    }
    for (int either_order = 0; either_order < 2; either_order++) {
      if (!result.limit && accept("limit")) result.limit = accept("all") ? start(Term::Null) : expression();
      if (!result.offset && accept("offset")) result.offset = expression();
    }
    return result;
  }

  std::shared_ptr<const Select> subselect() {
    expect("(");
    auto result = std::make_shared<const Select>(query());
    expect(")");
    return result;
  }

  Select select() {
    if (sees({"("})) return *subselect();
    expect("select");
    Select result;
    if (!sees({"from"})) {
      do result.outputs.push_back({expression(), alias()});
      while (accept(","));
    }
    if (accept("from")) {
      result.from = joins();
      while (accept(",")) result.from = join(std::move(*result.from), joins());
    }
    if (accept("where")) result.where = expression();
    if (accept("group")) {
      expect("by");
      do result.group_by.push_back(expression());
      while (accept(","));
    }
    if (accept("having")) result.having = expression();
    return result;
  }

  Select::OrderKey order_key() {
    Term value = expression();
    bool descending = !accept("asc") && accept("desc"), nulls_first = descending;
    if (accept("nulls")) {
      if (peek().text != "first" && peek().text != "last") syntax_error(peek());
      nulls_first = take(Token::Name) == "first";
    }
    return {std::move(value), descending, nulls_first};
  }

  // ---- FROM ----

  static Source join(Source left, Source right) {
    Source both;
    both.sides = {std::move(left), std::move(right)};
    return both;
  }

  Source joins() {
    Source result = source();
    while (sees({"join", "inner", "left", "cross"})) {
      bool left = accept("left"), cross = !left && accept("cross");
      if (!cross) accept(left ? "outer" : "inner");
      expect("join");
      result = join(std::move(result), source());
      result.left = left;
      if (cross) continue;
      expect("on");
      result.on = expression();
    }
    return result;
  }

  Source source() {
    Source result;
    result.lateral = accept("lateral");
    if (result.lateral || sees_subselect()) {
      result.select = subselect();
      accept("as");
      result.alias = take(Token::Name);
    } else if (accept("(")) {
      result = joins();
      expect(")");
    } else {
      result.table = take(Token::Name);
      if (accept(".")) result.table += "." + take(Token::Name);
      result.alias = alias();
    }
    return result;
  }

  // ---- expressions, from the weakest bond to the strongest ----

  Term start(Term::Kind kind) const { return {kind, peek().location}; }

  static Term around(Term::Kind kind, Term argument, std::string text = "") {
    int location = argument.location;
    return {kind, location, std::move(text), {std::move(argument)}};
  }

  Term connected(Term::Kind kind, std::string_view word, Term (Reader::*operand)()) {
    Term first = (this->*operand)();
    if (!sees({word})) return first;
    Term all = around(kind, std::move(first));
    while (accept(word)) all.args.push_back((this->*operand)());
    return all;
  }

  Term operators(Words signs, Term (Reader::*operand)()) {
    Term result = (this->*operand)();
    while (sees(signs)) {
      result = around(Term::Operator, std::move(result), take(Token::Sign));
      result.args.push_back((this->*operand)());
    }
    return result;
  }

  Term expression() { return connected(Term::Or, "or", &Reader::conjunction); }
  Term conjunction() { return connected(Term::And, "and", &Reader::negation); }
  Term negation() { return accept("not") ? around(Term::Not, negation()) : null_test(); }

  Term null_test() {
    Term result = operators({"=", "<>", "<", "<=", ">", ">="}, &Reader::membership);
    while (accept("is")) {
      result = around(accept("not") ? Term::IsNotNull : Term::IsNull, std::move(result));
      expect("null");
    }
    return result;
  }

  Term membership() {
    Term value = operators({"||"}, &Reader::sum);
    bool negated = sees({"in"}, 1) && accept("not");
    if (!accept("in")) return value;
    Term test = around(Term::In, std::move(value));
    test.select = subselect();
    return negated ? around(Term::Not, std::move(test)) : test;
  }

  Term sum() { return operators({"+", "-"}, &Reader::product); }
  Term product() { return operators({"*", "/", "%"}, &Reader::signed_value); }

  Term signed_value() {
    int location = peek().location;
    if (!accept("-")) return casts();
    Term value = signed_value();
    if (value.kind == Term::Number && value.text[0] != '-') return {Term::Number, location, "-" + value.text};
    return {Term::Operator, location, "-", {{Term::String, location, "0"}, std::move(value)}};
  }

  Term casts() {
    Term result = primary();
    while (accept("::")) result = around(Term::Cast, std::move(result), type());
    return result;
  }

  std::string type() {
    std::string name = take(Token::Name);
    if (!accept("(")) return name;
    name += "(" + take(Token::Number);
    if (accept(",")) name += "," + take(Token::Number);
    expect(")");
    return name + ")";
  }

  Term primary() {
    int location = peek().location;
    switch (Token::Kind kind = peek().kind) {
      case Token::Number:
        return {Term::Number, location, take(kind)};
      case Token::String:
        return {Term::String, location, take(kind)};
      case Token::Parameter:
        return {Term::Parameter, location, take(kind)};
      case Token::Name:
        return named();
      default:
        break;
    }
    if (accept("null")) return {Term::Null, location};
    if (accept("*")) return {Term::AllColumns, location};
    if (sees({"true", "false"})) return around(Term::Cast, {Term::String, location, take(Token::Keyword)}, "bool");
    if (accept("exists")) return {.kind = Term::Exists, .location = location, .select = subselect()};
    if (sees_subselect()) return {.kind = Term::Subselect, .location = location, .select = subselect()};
    bool cast = accept("cast");
    expect("(");
    Term result = expression();
    if (cast) {
      expect("as");
      result = around(Term::Cast, std::move(result), type());
    }
    expect(")");
    return result;
  }

  /// A column, a call, or a literal after the name of its type.
  Term named() {
    Term result = start(Term::Column);
    result.text = take(Token::Name);
    if (peek().kind == Token::String) return around(Term::Cast, primary(), result.text);
    if (accept(".")) {
      result.qualifier = result.text;
      if (accept("*"))
        result.kind = Term::AllColumns;
      else
        result.text = take(Token::Name);
    } else if (accept("(")) {
      result.kind = Term::Call;
      result.distinct = accept("distinct");
      do result.args.push_back(expression());
      while (accept(","));
      expect(")");
    }
    return result;
  }

  std::vector<Token> tokens_;
  size_t at_ = 0;
};

}  // namespace

Select read_select(std::string_view sql) { return Reader(sql).statement(); }

}  // namespace host
