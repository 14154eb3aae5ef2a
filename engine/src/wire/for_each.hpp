#pragma once
// FOR_EACH(DO, a, b, c) is DO(a) DO(b) DO(c), for up to 85 arguments.
//
// A macro doesn't expand inside its own expansion. So each step leaves `FOR_EACH_AGAIN ()(...)` behind, which is no
// call of FOR_EACH_STEP yet; the next scan of the text makes it one, and FOR_EACH_SCAN asks for that many scans.

#define FOR_EACH(DO, ...) __VA_OPT__(FOR_EACH_SCAN(FOR_EACH_STEP(DO, __VA_ARGS__)))
#define FOR_EACH_STEP(DO, first, ...) DO(first) __VA_OPT__(FOR_EACH_AGAIN FOR_EACH_PARENS(DO, __VA_ARGS__))
#define FOR_EACH_AGAIN() FOR_EACH_STEP
#define FOR_EACH_PARENS ()

#define FOR_EACH_SCAN(...) FOR_EACH_SCAN1(FOR_EACH_SCAN1(FOR_EACH_SCAN1(FOR_EACH_SCAN1(__VA_ARGS__))))
#define FOR_EACH_SCAN1(...) FOR_EACH_SCAN2(FOR_EACH_SCAN2(FOR_EACH_SCAN2(FOR_EACH_SCAN2(__VA_ARGS__))))
#define FOR_EACH_SCAN2(...) FOR_EACH_SCAN3(FOR_EACH_SCAN3(FOR_EACH_SCAN3(FOR_EACH_SCAN3(__VA_ARGS__))))
#define FOR_EACH_SCAN3(...) __VA_ARGS__
