/** `npm run node -- tests/tools/workbenchPicture.ts` takes the README's picture of the workbench again. */
import "../support/build.ts";
import { writeFile } from "node:fs/promises";
import path from "node:path";
import {
  startScriptedProvider,
  type ChatRequest,
  type Reply,
} from "../../platform/agent-runtime/testing/scriptedProvider.ts";
import { startSignedInApplication } from "../support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder, pickProjectFolder } from "../support/workbench.ts";

/**
 * Both sent as the prompt and looked for by the script, which tells this run from the others.
 */
const REQUEST = "Compare Q2 and Q3 and write a report";
const SALES = "region,q2,q3\nEast,4120,4890\nNorth,3310,3205\nSouth,2780,3460\n";
const TABLE = `| Region | Q2 | Q3 | Change |
|---|--:|--:|--:|
| East | 4,120 | 4,890 | +18.7% |
| North | 3,310 | 3,205 | −3.2% |
| South | 2,780 | 3,460 | +24.5% |`;
/**
 * Its figures follow from SALES: 4,120 + 3,310 + 2,780 = 10,210 and 4,890 + 3,205 + 3,460 =
 * 11,555, which is 13.2% more. A change to the sales has to be carried into the table, this text
 * and the closing reply.
 */
const REPORT = `# Q3 sales

Sales rose from 10,210 to **11,555**, up 13.2%.

${TABLE}

## What to look at

- The South grew fastest.
- The North is the only region that fell.
`;

/**
 * Keeps no state of its own: the number of tool results in the messages tells how far the run is.
 * None leads to reading the sales, one to writing the report, two or more to the closing text.
 */
function script({ stream, messages }: ChatRequest): Reply {
  if (stream === false) return (response) => response.writeHead(503).end();
  const asked = JSON.stringify(messages.findLast(({ role }) => role === "user"));
  if (!asked.includes(REQUEST)) return "Done.";
  const results = messages.filter(({ role }) => role === "tool").length;
  if (results === 0) return { tool: "read_file", input: { path: "sales.csv" } };
  if (results === 1) return { tool: "write_file", input: { path: "report.md", content: REPORT } };
  return `Sales grew **13.2%** in Q3, led by the South. Only the North fell.\n\n${TABLE}`;
}

using provider = await startScriptedProvider(script);
// Disposed in reverse order, so the application ends before the provider it talks to.
await using app = await startSignedInApplication({ locale: "en-US" });
await connectProvider(app, provider);
const project = await pickProjectFolder(app, "quarterly-review");
// Has to be there before the report is requested, since the agent's first step reads it.
await writeFile(path.join(project.directory, "sales.csv"), SALES);
const { run, untilState } = await openWorkbenchFolder(app);
const inProject = { ...project, directoryBinding: "project" } as const;
// These only fill the list of conversations; the script answers each with “Done.”
for (const prompt of ["Plan the team offsite", "Draft the newsletter"]) {
  await untilState((await run(prompt)).id, "completed");
}
await untilState((await run("Sort the invoices", inProject)).id, "completed");
const report = await run(REQUEST, inProject);
await untilState(report.id, "completed");

await app.page.setViewportSize({ width: 1440, height: 800 });
await app.open(`/work/${report.id}`);
await app.page.getByRole("log").getByRole("table").waitFor();
await app.page.getByRole("log").getByText("report.md").last().click();
// This heading stands in the report and not in the reply, so its appearance shows that the file
// has opened.
await app.page.getByRole("heading", { name: "What to look at" }).waitFor();
await app.screenshot(path.join(import.meta.dirname, "../../docs/workbench.png"), {
  width: 1440,
  height: 800,
});
