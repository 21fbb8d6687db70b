/** The workbench in the real window: from the page's start until a task can be chosen, with few and with many. */
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { workbenchOwnerDirectory } from "../src/main/identity/ownerAccess.ts";
import type { SignedInState } from "../src/shared/identity/authState.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { median, report } from "./report.ts";
import { writeConversations } from "./support/conversations.ts";
import { hostDelays } from "./support/hostDelays.ts";

const FEW = 10;
const MANY = 10_000;
const ROUNDS = 7;
/** Until what is read in the background has come. */
const SETTLE_MS = 6000;

const delays = hostDelays();
await using app = await startSignedInApplication({ environment: delays.environment });
const few = app.workspace;
await app.selectNewWorkspace();
const many = app.workspace;
const { workspaces, actorId } = await app.invoke<SignedInState>("identity.status");
await app.quit();
const root = path.join(app.instance.userData, "workbench/sessions");
for (const { id: workspaceId, tenantId } of workspaces) {
  const owner = { tenantId, workspaceId, actorId };
  const count = workspaceId === many.id ? MANY : FEW;
  writeConversations(workbenchOwnerDirectory(root, owner), count, owner);
}
await app.restart();

/** Entering a workspace starts programs, which holds up the host however many conversations there are. */
async function enter(workspace: typeof few): Promise<void> {
  await app.invoke("identity.selectWorkspace", workspace.id);
  app.workspace = workspace;
  await app.open("/work");
  await delay(SETTLE_MS);
}

async function open(): Promise<number> {
  await app.page.reload({ waitUntil: "commit" });
  return app.page.evaluate(`new Promise((resolve) => {
    const look = () => document.querySelector("[data-slot=local-workbench] [data-session-id]")
      ? requestAnimationFrame(() => resolve(performance.now())) : requestAnimationFrame(look);
    look();
  })`);
}

const times: { readonly few: number; readonly many: number; readonly block: number }[] = [];
// In turn, as the machine may be busier at one time than at another.
for (let round = 0; round < ROUNDS; round += 1) {
  await enter(few);
  const withFew = await open();
  await enter(many);
  const longestBlock = delays.start();
  const withMany = await open();
  await delay(SETTLE_MS);
  times.push({ few: withFew, many: withMany, block: longestBlock() });
}
report(
  `opening the workbench with ${MANY} conversations`,
  median(times.map((each) => each.many)),
  "ms",
  1.2 * median(times.map((each) => each.few)),
);
report("the longest block of the host meanwhile", Math.max(...times.map((each) => each.block)), "ms", 50);
