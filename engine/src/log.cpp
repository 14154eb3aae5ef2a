/*
 * Decides by level and target whether a record is wanted, and writes it to stderr through spdlog.
 * The rules are read from the environment when the log is first used and stay as they are from
 * then on. A record's target is made from its source path, and the longest rule that the target
 * starts with gives the level. write_log() doesn't ask the rules, so callers check log_enabled()
 * first.
 */
#include "log.hpp"

#include <spdlog/sinks/ansicolor_sink.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <vector>

#include "error.hpp"

namespace engine {

namespace {

// A name that isn't known, or is empty, means errors only.
Level level_named(std::string_view name) {
  if (name == "debug") return Level::Debug;
  if (name == "info") return Level::Info;
  return name == "off" ? Level::Off : Level::Error;
}

std::string_view environment(const char* name) {
  const char* value = getenv(name);
  return value ? value : "";
}

/// Users filter the log by targets, so these keep theirs although the files are called otherwise.
constexpr std::pair<std::string_view, std::string_view> fixed_targets[] = {
    {"engine/src/plan/hashjoin/bucket_tables", "engine::plan::hashjoin::algorithm"},
    {"engine/src/plan/hashjoin/inner_buckets", "engine::plan::hashjoin::algorithm"},
    {"engine/src/plan/hashjoin/probe_barrier", "engine::plan::hashjoin::utils"},
    {"engine/src/plan/motion", "engine::plan::motion::motion"},
    {"engine/src/plan/remotescan", "engine::plan::scan"},
    {"engine/src/plan/sort/merge_sort", "engine::plan::sort::plan"},
    {"engine/src/plan/sort/workers", "engine::plan::sort::plan"},
    {"pg-extension/src/transform/transform", "pg_extension::transform::transform_func"},
};

/// "engine::plan::limit" for "engine/src/plan/limit".
std::string target_of(const LogPlace& place) {
  std::string path = source_path(place.where), target;
  for (auto [source, fixed] : fixed_targets)
    if (path == source) return std::string(fixed);
  // Four characters go and the second slash stays: "engine/src/plan/limit" becomes
  // "engine/plan/limit".
  if (size_t sources = path.find("/src/"); sources != path.npos) path.erase(sources, 4);
  std::ranges::replace(path, '-', '_');
  for (char c : path) c == '/' ? target += "::" : target += c;
  return target;
}

struct Log {
  struct Rule {
    std::string target;  // with everything below it
    Level level;
  };
  std::vector<Rule> rules;  // the longest target first
  // The highest level of any rule. It lets most unwanted records be turned down before their
  // target is built.
  Level highest = Level::Off;
  spdlog::logger logger;

  Log() : logger("engine", std::make_shared<spdlog::sinks::ansicolor_stderr_sink_mt>(color_mode())) {
    // The empty target fits every record. This rule stays in front while the filter is read, so
    // that a bare level can change it, and the sort then moves it to the end.
    rules.push_back({"", Level::Error});
    std::string_view filter = environment("ENGINE_LOG");
    while (!filter.empty()) {
      std::string_view rule = filter.substr(0, filter.find(','));
      // Takes the comma along. The last rule has none, and the minimum keeps the cut within the
      // text.
      filter.remove_prefix(std::min(filter.size(), rule.size() + 1));
      size_t equals = rule.find('=');
      if (equals == rule.npos)
        rules.front().level = level_named(rule);
      else
        rules.push_back({std::string(rule.substr(0, equals)), level_named(rule.substr(equals + 1))});
    }
    for (const Rule& rule : rules) highest = std::max(highest, rule.level);
    // Longest first, so that the first match is the most specific. Being stable, the sort lets the
    // earlier of two rules for the same target win.
    std::stable_sort(rules.begin(), rules.end(),
                     [](const Rule& a, const Rule& b) { return a.target.size() > b.target.size(); });
    // spdlog itself must let everything through, as the rules have already decided.
    logger.set_level(spdlog::level::debug);
    logger.set_pattern("[%Y-%m-%dT%H:%M:%S.%e %^%l%$ %! %g:%#] %v");  // a record's function is its target
  }

  static spdlog::color_mode color_mode() {
    std::string_view style = environment("ENGINE_LOG_STYLE");
    if (style == "always") return spdlog::color_mode::always;
    return style == "never" ? spdlog::color_mode::never : spdlog::color_mode::automatic;
  }

  // With "error,engine::task=debug", the target "engine::task::run" gets Debug and "engine::plan"
  // gets Error.
  Level level_of(std::string_view target) const {
    for (const Rule& rule : rules)
      if (target.starts_with(rule.target)) return rule.level;
    return Level::Off;
  }
};

Log& the_log() {
  static Log& log = *new Log;  // never destroyed: workers log until the process is gone
  return log;
}

}  // namespace

bool log_enabled() { return the_log().highest != Level::Off; }

bool log_enabled(const LogPlace& place) {
  const Log& log = the_log();
  // The comparison with the highest level comes first because it needs no strings.
  return place.level <= log.highest && place.level <= log.level_of(target_of(place));
}

void write_log(const LogPlace& place, const std::string& text) {
  // Indexed by Level, so the order must be that of the enum.
  static constexpr spdlog::level::level_enum levels[] = {spdlog::level::off, spdlog::level::err, spdlog::level::info,
                                                         spdlog::level::debug};
  // spdlog gets bare pointers to these two, which must outlive the call.
  std::string file = source_path(place.where), target = target_of(place);
  the_log().logger.log({file.c_str(), int(place.line), target.c_str()}, levels[size_t(place.level)],
                       spdlog::string_view_t(text));
}

std::string without_credentials(std::string text) {
  for (size_t start = 0; (start = text.find("://", start)) != text.npos;) {
    start += 3;
    size_t end = start, at = text.npos;
    for (; end < text.size() && text[end] != '"'; end++) {
      // Steps over what is escaped, so that an escaped quote doesn't end the string.
      if (text[end] == '\\') end++;
      if (text[end] == '@') at = end;  // the last one: a password may hold others
    }
    if (at != text.npos) text.erase(start, at + 1 - start);
  }
  return text;
}

}  // namespace engine
