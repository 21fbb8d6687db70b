/**
 * The home page in the real window: when it shows its data after a start of the page, against the inbox; how long it
 * holds up page and host when it opens on a conversation of 1,000 turns; and what it costs while nothing happens.
 */
import { existsSync, readdirSync } from "node:fs";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { OFFLINE_ASSISTANT_MODEL } from "@corvane/client-sdk/modelProviders/options.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { logPath } from "../src/host/workbench/store/log/file.ts";
import { SqliteJsonlWorkbenchSessionStore } from "../src/host/workbench/store/workbenchSessionStore.ts";
import type { DigitalCompanionConversation } from "../src/shared/digitalCompanion/types.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { seedWorkItems } from "../tests/tour/seeds/workItems.ts";
import { median, report } from "./report.ts";
import { hostDelays } from "./support/hostDelays.ts";
import { longestPageTask } from "./support/pageTasks.ts";
import { idleShare } from "./support/processTime.ts";

const ROUNDS = 9;
const TURNS = 1000;
/**
 * Time for the work that follows a start or a change of page to die down before something is
 * measured.
 */
const SETTLE_MS = 10_000;
const IDLE_MS = 45_000;

const HOME = { route: "/home", data: "[data-slot=today-home] li [data-home-item]" };
const INBOX = { route: "/inbox", data: "a[data-work-item]" };

/**
 * Must come before the application starts, since the probe gets into the host through its
 * environment.
 */
const delays = hostDelays();
await using app = await startSignedInApplication({ environment: delays.environment });
await app.page.setViewportSize({ width: 1280, height: 820 });
await seedWorkItems(app);
const { id } = app.workspace;

/** From the page's start until it shows data. */
async function paintMs({ route, data }: typeof HOME): Promise<number> {
  // Opens the route first, so that each reload below starts the page on it again.
  await app.open(route);
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // "commit" returns as soon as the new document begins to load, so the search for data starts
    // early.
    await app.page.reload({ waitUntil: "commit" });
    // In the page, performance.now() counts from the start of this load, so the driver's own
    // delays before the script runs are not added. The script looks once a frame for a visible
    // match, then waits one more frame, so that the data has had a frame to be drawn in.
    times.push(
      await app.page.evaluate(`new Promise((resolve) => {
        const look = () => [...document.querySelectorAll(${JSON.stringify(data)})].some((each) => each.checkVisibility())
          ? requestAnimationFrame(() => resolve(performance.now())) : requestAnimationFrame(look);
        look();
      })`),
    );
    await delay(1000);
  }
  return median(times);
}

/**
 * The inbox is measured first because its time sets the home's limit: 200 ms there allows 240 ms
 * here.
 */
const inbox = await paintMs(INBOX);
const home = await paintMs(HOME);
report("page start to the home's data, against 1.2 times the inbox", home, "ms", 1.2 * inbox);

const context = { version: 2, section: "today", cards: [], timeZone: "Asia/Shanghai" };
const model = { provider: "CUSTOM", model: OFFLINE_ASSISTANT_MODEL };
const read = () => app.invoke<DigitalCompanionConversation>("digitalCompanion.conversationPage", id);
// One real message makes the application create the conversation, whose stored session is later
// given the long history.
await app.invoke("digitalCompanion.send", id, "这里有什么？", model, {
  userText: "这里有什么？",
  homeContext: context,
});
// Asks every 100 ms until the answer has ended. A missing state counts as ended.
while (["starting", "running", "recovering"].includes((await read()).state ?? "")) await delay(100);
const sessionId = (await read()).sessionId ?? "";
// From here on this process writes to the session store itself, so the application must not have
// it open.
await app.quit();

/**
 * Searches depth first for the folder below which the relative path exists, and gives that folder,
 * not the one that directly holds the file.
 */
function folderOf(name: string, folder: string): string | undefined {
  if (existsSync(path.join(folder, name))) return folder;
  const folders = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isDirectory());
  for (const entry of folders) {
    const found = folderOf(name, path.join(folder, entry.name));
    if (found !== undefined) return found;
  }
  return undefined;
}

const answer = "## 结论\n\n区域活动**先按移到二季度**算。\n\n- 周五之前提交预算表\n- 两场都改到四月\n\n";
/**
 * The log's path is worked out under a placeholder root and made relative. The folder in the user
 * data that holds this path is the root the store needs.
 */
const store = new SqliteJsonlWorkbenchSessionStore(
  folderOf(path.relative("/", logPath("/logs-v1", sessionId)), app.instance.userData) ?? "",
);
const session = await store.load(sessionId);
if (!session) throw new Error("The conversation is not stored");
/**
 * Two entries a turn make 2,000. Turn 3 gives the entries at 6 and 7, with sequences 7 and 8, and
 * times one millisecond apart.
 */
const history = Array.from({ length: TURNS }, (_, turn) => [
  { kind: "user-message", messageId: `u${turn}`, text: `第 ${turn} 个问题：区域活动怎么安排？` },
  { kind: "agent-message", messageId: `a${turn}`, messagePhase: "final_answer", text: answer.repeat(4) },
])
  .flat()
  .map((entry, at) => ({ ...entry, sequence: at + 1, at: session.createdAt + at }) as StructuredHistoryEntry);
// Only the history is replaced. The id and the rest stay, so the home finds the conversation it
// already knows.
await store.save({ ...session, history });
await app.restart();
await app.page.setViewportSize({ width: 1280, height: 820 });

await delay(SETTLE_MS);

const tasks: number[] = [];
const blocks: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  // Leaves the home, so that the click below opens it anew. The pause keeps the work of leaving
  // out of the figures.
  await app.page.locator('[data-destination="collaboration"]').click();
  await delay(300);
  const blocked = delays.start();
  tasks.push(
    await longestPageTask(app.page, async () => {
      await app.page.locator('[data-destination="home"]').click();
      await app.page.locator("[data-slot=agent-message]").last().waitFor();
      // Takes in work that goes on after the last message shows, and leaves the probe time to
      // write its samples, one every tenth of a second.
      await delay(700);
    }),
  );
  blocks.push(blocked());
}
report("opening the home on 1,000 turns: longest task of the page", median(tasks), "ms", 50);
report("opening the home on 1,000 turns: longest block of the host", median(blocks), "ms", 50);

async function idle({ route }: typeof HOME): Promise<number> {
  await app.open(route);
  await delay(SETTLE_MS);
  return idleShare(IDLE_MS);
}

/**
 * Again the inbox first, as its share sets the limit: 2% there allows 2.4% for the home.
 */
const idleInbox = await idle(INBOX);
report("idle home, against 1.2 times the inbox", await idle(HOME), "% of a core", 1.2 * idleInbox);
