/*
 * Sends a query with evaluated parameters to another database and streams the rows back through
 * the filter and the target list. Cancel and a closed output feed one stop source, whose token is
 * given to the connection when it opens.
 */
#include "plan/remotescan.hpp"

#include "log.hpp"
#include "plan/evaluate.hpp"
#include "storage/block_reader.hpp"
#include "storage/statement_values.hpp"

namespace engine {

Async<void> RemoteScan::execute(PlanExecuteContext& ctx) const {
  log_line(Level::Debug, "execute query: \"", query, "\" on ",
           [&] { return without_credentials(wire::write(database_url)); });
  std::stop_source unwanted;
  auto give_up = [&] { unwanted.request_stop(); };
  // Registered before the connection opens; if either stop was already requested, the callback
  // runs at once and the token starts out stopped.
  std::stop_callback canceled(ctx.session->on_cancel(), give_up), unread(ctx.output.on_close(), give_up);
  StorageConnection node = co_await StorageConnection::open(database_url, unwanted.get_token());

  std::vector<std::optional<MatValue>> params;
  for (const Expr& param : query_params) params.push_back(param->eval(scalar_state(ctx)));
  StatementValues values(std::move(params));
  co_await node.execute(query, values.buffers());

  BlockReader rows(node, result_type);
  while (auto block = co_await rows.next()) {
    node.give_back();  // if all is read: its last block may wait for hours until there is room
    filter(ctx, quals, *block);
    co_await send_projected(ctx, targetlist, std::move(*block));
  }
}

}  // namespace engine
