/** A new conversation, from sending to its answer: with 500 personal skills against none. */
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { skillFolder } from "../tests/support/skills.ts";
import { connectProvider, openWorkbenchFolder } from "../tests/support/workbench.ts";
import { median, report } from "./report.ts";

const SKILLS = 500;
const ROUNDS = 21;
const MAX_RATIO = 1.2;

// Both applications talk to this one provider, whose answer is immediate and the same, so the
// difference between them comes from the skills.
using provider = await startScriptedProvider(() => "Done.");
await using bare = await startSignedInApplication();
await using skilled = await startSignedInApplication();
for (let index = 0; index < SKILLS; index += 1) {
  // The index keeps the names distinct, so no import meets a skill of the same name.
  const files = skillFolder(`skill-${index}`, "When to use this skill. ".repeat(10), {
    "scripts/run.py": "print(1)",
  });
  await skilled.invoke("skills.importUploaded", skilled.workspace.id, "PERSONAL", files, "FAIL");
}

/**
 * Connecting and opening the folder happen once, outside the timing. The returned function starts
 * one conversation per call and gives the milliseconds to its first agent message.
 */
async function conversationTimer(app: typeof bare) {
  await connectProvider(app, provider);
  const { runInput, untilState } = await openWorkbenchFolder(app);
  return async () => {
    // The clock runs inside the page, so the trip of `evaluate` is not counted. The listener is
    // attached before `run`, or a quick answer could be missed, and a failed `run` rejects instead
    // of waiting forever.
    const [id, elapsed] = await app.page.evaluate<[string, number]>(`new Promise((resolve, reject) => {
      const start = performance.now();
      const stop = corvaneDesktop.workbench.onHistoryDelta(({ sessionId, entry }) => {
        if (entry.kind !== "agent-message") return;
        stop();
        resolve([sessionId, performance.now() - start]);
      });
      corvaneDesktop.workbench.run(${JSON.stringify(runInput("Hello"))}).catch(reject);
    })`);
    // The time is already taken here. Waiting for completion keeps the rest of this run from
    // overlapping the next measurement, which may be in the other application.
    await untilState(id, "completed");
    return elapsed;
  };
}

const [startBare, startSkilled] = [await conversationTimer(bare), await conversationTimer(skilled)];
const without: number[] = [];
const withSkills: number[] = [];
// In turns, so that the machine's load weighs on both alike.
for (let round = 0; round < ROUNDS; round += 1) {
  without.push(await startBare());
  withSkills.push(await startSkilled());
}
report(
  `starting a conversation with ${SKILLS} skills, against none`,
  median(withSkills) / median(without),
  "times",
  MAX_RATIO,
);
