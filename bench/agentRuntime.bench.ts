/** Eight conversations at once, with an agent runtime that talks as fast as it can. */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { AcpStdioSession } from "../src/host/acp/session.ts";
import { ShellAgentRuntimeHost } from "../src/host/agentRuntime/runtimeHost/agentRuntimeHost.ts";
import { report } from "./report.ts";

const SESSIONS = 8;
/**
 * The updates of one session in one turn. With eight sessions a round carries 80,000.
 */
const UPDATES = 10_000;
const QUEUE = 2000;
const ROUNDS = 3;
const CHUNK = 2_000_000;
const CHUNKS = 10;

const typed = { turnContext: { userText: "Talk" } };

/**
 * Holds the script and serves as the working directory and session home of the runtimes, so it has
 * to outlive the host.
 */
const folder = mkdtempSync(path.join(tmpdir(), "corvane-bench-"));
const script = path.join(folder, "script.json");
const flood = [{ flood: UPDATES }];
/** The request stays unanswered while the agent keeps streaming. */
const permission = {
  request: "session/request_permission",
  params: {
    toolCall: { toolCallId: "call", title: "Delete" },
    options: [{ optionId: "yes", name: "Yes", kind: "allow_once" }],
  },
  withdrawAfter: 1,
};
const long = [{ say: "x".repeat(CHUNKS * CHUNK) }];
const pieces = Array.from({ length: CHUNKS }, () => ({ say: "x".repeat(CHUNK) }));
/**
 * One entry per prompt, in the order in which the code below sends them: three measured rounds,
 * the turn nobody reads, then a long line to warm up, the same text in ten pieces, and the long
 * line again. A prompt added or moved below needs the same change here.
 */
const turns = [...Array<object[]>(ROUNDS).fill(flood), [permission, ...flood], long, pieces, long];
writeFileSync(script, JSON.stringify({ "session/prompt": turns }));

const host = new ShellAgentRuntimeHost({
  nodePath: process.execPath,
  runtimePath: path.join(import.meta.dirname, "../platform/agent-runtime/main.ts"),
  cwd: folder,
  environment: { ...process.env, CORVANE_AGENT_RUNTIME_SCRIPT: script },
});

async function open(): Promise<AcpStdioSession> {
  const options = { applicationVersion: "0.0.0", platform: process.platform };
  const session = new AcpStdioSession(await host.openChannel(), () => undefined, undefined, options);
  await session.initialize(folder, undefined, [], { CORVANE_SESSION_HOME: folder });
  return session;
}

/** Reads a turn to its end; returns how many updates arrived out of order. */
async function misplaced(session: AcpStdioSession): Promise<number> {
  const turn = session.prompt("Talk", typed);
  let expected = 0;
  let wrong = 0;
  for await (const event of session.events) {
    if (event.kind !== "agent-message") continue;
    // The updates carry their own number as text, counted from 0 in every turn. The expected
    // number advances with each message whatever it says, so if update 5 is missing, 6 meets 5 and
    // all later ones count as wrong too.
    if (event.text.trim() !== String(expected)) wrong += 1;
    // The loop ends by count and not with the stream, since the next round reads the same
    // session's events again.
    if (++expected === UPDATES) break;
  }
  await turn;
  return wrong;
}

/** Whether a permission request is among the given number of next session events. */
async function asksPermission(session: AcpStdioSession, events: number): Promise<boolean> {
  // The limit keeps the loop from waiting for further events once those that were queued have been
  // looked through.
  let left = events;
  for await (const { kind } of session.events) {
    if (kind === "permission-request") return true;
    if (--left === 0) break;
  }
  return false;
}

async function duration(session: AcpStdioSession): Promise<number> {
  const start = performance.now();
  await session.prompt("Talk at length", typed);
  return performance.now() - start;
}

try {
  const sessions: AcpStdioSession[] = [];
  for (let count = 0; count < SESSIONS; count += 1) sessions.push(await open());
  const rounds: { elapsed: number; standstill: number; wrong: number }[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // A new monitor for each round, so that its maximum covers this round alone. The histogram
    // counts in nanoseconds, hence the division by 1e6 below.
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    const start = performance.now();
    // The sessions stream at the same time, and the round lasts until the slowest of them has been
    // read.
    const wrong = await Promise.all(sessions.map(misplaced));
    const elapsed = performance.now() - start;
    delay.disable();
    rounds.push({ elapsed, standstill: delay.max / 1e6, wrong: Math.max(...wrong) });
  }
  // Whatever else the machine does can only make these longer.
  const elapsed = Math.min(...rounds.map((round) => round.elapsed));
  // Scales the time of all 80,000 updates down to 10,000: a round of 4,000 ms is reported as 500
  // ms.
  report("10,000 updates of 8 sessions", (elapsed * 10_000) / (SESSIONS * UPDATES), "ms", 1000);
  const standstill = Math.min(...rounds.map((round) => round.standstill));
  report("longest standstill of the event loop", standstill, "ms", 50);
  // Here the worst round counts, unlike with the times, because a loss in a single round must not
  // be hidden by better ones.
  report("updates that were lost or out of order", Math.max(...rounds.map(({ wrong }) => wrong)), "", 0);
  // Nobody reads session.events during this turn, so its events pile up. It has to be the fourth
  // prompt, as the script puts the permission request there.
  const unread = await Promise.all(sessions.map((session) => session.prompt("Talk to nobody", typed)));
  // The three rounds before account for 30,000 updates of each session. If updatesThrough is
  // 31,500, then 1,500 belong to this turn.
  const waiting = unread.map(({ updatesThrough }) => updatesThrough - ROUNDS * UPDATES);
  report("events of one session that wait for a reader", Math.max(...waiting), "", QUEUE);
  // The script asks for permission before it floods, so the request is older than the updates that
  // pile up behind it.
  const asked = await Promise.all(
    sessions.map((session, index) => asksPermission(session, waiting[index] ?? 0)),
  );
  report("permission requests that were lost among them", asked.filter((isThere) => !isThere).length, "", 0);
  const [speaker] = sessions;
  if (speaker) {
    // Plays the first long line only to warm up; its time is dropped.
    await duration(speaker);
    const [inPieces, atOnce] = [await duration(speaker), await duration(speaker)];
    // Both turns carry 20,000,000 characters. A cost that grows with the square of a line's length
    // would show here, since the single line is ten times as long as a piece.
    report("a line of 20 MB against ten of 2 MB", atOnce / inPieces, "times", 5);
  }
  await Promise.all(sessions.map((session) => session.close()));
} finally {
  // The host stops first, because its runtimes use the folder as their working directory.
  await host.stop();
  rmSync(folder, { recursive: true, force: true });
}
