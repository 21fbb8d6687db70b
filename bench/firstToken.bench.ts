/** Time to first token in an open session: in the page, against a direct client of the provider. */
import {
  END_OF_ANSWER,
  startScriptedProvider,
  streamHeaders,
  words,
} from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder } from "../tests/support/workbench.ts";
import { median, report } from "./report.ts";

const ROUNDS = 21;
const MAX_OVERHEAD_MS = 30;
/** The rest is delayed, so that buffering the whole response cannot pass. */
const REST_DELAY_MS = 150;

// Each answer sends one piece at once and keeps the connection open. The remaining words and the
// end follow 150 ms later.
using provider = await startScriptedProvider(() => (response) => {
  response.writeHead(200, streamHeaders).write(words("Here it is. "));
  setTimeout(() => response.end(words("And the rest.") + END_OF_ANSWER), REST_DELAY_MS);
});
await using app = await startSignedInApplication();
await connectProvider(app, provider);
const { run, runInput, untilState } = await openWorkbenchFolder(app);
/**
 * Opens the session that all later prompts resume, so that starting one is not part of any figure.
 */
const { id } = await run("Open the session");

/**
 * The clock stops at the first chunk, before the delayed rest. The body can be almost empty, since
 * the script above answers without looking at the request.
 */
async function directly(): Promise<number> {
  const start = performance.now();
  const response = await fetch(`${provider.baseUrl}/chat/completions`, { method: "POST", body: "{}" });
  const reader = response.body?.getReader();
  await reader?.read();
  const elapsed = performance.now() - start;
  // Reads on to the end, so that the answer is over before the page is measured. Without a body
  // the comparison is with undefined, and the loop stops at once.
  while ((await reader?.read())?.done === false);
  return elapsed;
}

/**
 * Runs as source text inside the page, with the input embedded as JSON. It listens before it
 * sends, stops at the first agent message, and rejects if the run fails instead of waiting
 * forever.
 */
const throughPage = (prompt: string) =>
  app.page.evaluate<number>(`new Promise((resolve, reject) => {
    const start = performance.now();
    const stop = corvaneDesktop.workbench.onHistoryDelta(({ entry }) => {
      if (entry.kind !== "agent-message") return;
      stop();
      resolve(performance.now() - start);
    });
    corvaneDesktop.workbench.run(${JSON.stringify(runInput(prompt, { resumeSessionId: id }))}).catch(reject);
  })`);

const overheads: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  // Any agent message ends the measurement in the page, so a late one from the round before would
  // stop it too early.
  await untilState(id, "completed");
  const direct = await directly();
  // The direct time is taken in the same round: 42 ms in the page and 15 ms directly leave 27 ms,
  // which is within the limit.
  overheads.push((await throughPage(`Question ${round}`)) - direct);
}
report(
  "from sending to the first piece at the page, beyond a direct client",
  median(overheads),
  "ms",
  MAX_OVERHEAD_MS,
);
