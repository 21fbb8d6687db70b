/*
 * Seeds three runs, one that succeeds, one paused and one cancelled, and returns a list stop and a
 * detail stop.
 */
import { openExecutions } from "../../support/executions.ts";
import { tour } from "../tour.ts";

tour("runs", async (app) => {
  const { enqueue, untilState, queue } = await openExecutions(app);
  const finished = enqueue("Create notes.md with buy milk");
  queue.pause(enqueue("汇总第三季度各区域的销售数据"));
  queue.cancel(enqueue("Draft the supplier newsletter"), "Postponed to next month");
  // The detail stop waits for this run's log, so the stops are returned only after it succeeds.
  await untilState(finished, "SUCCEEDED");
  return [
    { name: "list", route: "/runs", prepare: (page) => page.getByText("Draft the supplier").waitFor() },
    {
      name: "detail",
      route: `/runs/${finished}`,
      prepare: (page) => page.locator("[data-slot=execution-log]").waitFor(),
    },
  ];
});
