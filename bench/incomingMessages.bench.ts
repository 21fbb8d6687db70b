/**
 * Messages that arrive while a member has 300 chats: how long each keeps the page busy at a time, and how long a
 * keystroke waits while many arrive.
 */
import { setTimeout as delay } from "node:timers/promises";
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import { actAs } from "../platform/control-plane/executions/queue.ts";
import { storeMessage } from "../platform/control-plane/groupChats/messages.ts";
import { createRoom } from "../platform/control-plane/groupChats/rooms.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { joinWorkspace } from "../platform/control-plane/workspaces/membership.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { median, report } from "./report.ts";
import { longestPageTask } from "./support/pageTasks.ts";

const [CHATS, ROUNDS, MAX_TASK_MS] = [300, 12, 50];
/**
 * 84 messages at 14 a second make a burst of about six seconds.
 */
const [MANY, MANY_A_SECOND] = [84, 14];

await using app = await startSignedInApplication({ locale: "en-US" });
const { page, plane, workspace } = app;
const colleague = createAccount(plane, "colleague@example.com").id;
joinWorkspace(plane, workspace.id, colleague, "MEMBER");
const writer = actAs(plane, { actorId: colleague, workspaceId: workspace.id, locale: "en-US" });
/**
 * Stores the message on the control plane in the colleague's name, so to the page it comes from
 * somebody else. It takes undefined because looking up a room by index may yield that, and then it
 * fails loudly.
 */
const write = (room: ListedRoom | undefined, content: string) => {
  if (!room) throw new Error("There is no such room.");
  const clientMessageId = crypto.randomUUID();
  storeMessage(plane, writer, room.id, { clientMessageId, content, fileIds: [], orchestrationInputs: {} });
};
/**
 * Each room gets a message right after it is created, so the last rooms have the newest messages.
 */
const rooms = Array.from({ length: CHATS }, (_, index) => {
  const room = createRoom(plane, writer, {
    title: `Project ${index}`,
    description: "What the project needs",
    visibility: "PRIVATE",
    invocationPolicy: "EXPLICIT_MENTION",
    kind: "GROUP",
    participants: [{ id: app.actorId, type: "MEMBER" }],
  });
  write(room, `The figures of project ${index} are in. **Please** look at them before noon.`);
  return room;
});

await page.setViewportSize({ width: 1280, height: 820 });
await app.open("/group-chat");
const row = (index: number) => page.locator(`[data-chat-id="${rooms[index]?.id}"]`);
// The last room stays open throughout, and the messages below go to other rooms.
await row(CHATS - 1).click();
const composer = page.getByRole("textbox", { name: "Message" }).last();
// Puts the focus in the text field, where the key presses of the burst later go.
await composer.click();
await delay(1000);

const devtools = await page.context().newCDPSession(page);
// With this time domain the durations count the processor time of the thread, not the time it
// spent waiting for other programs on the machine.
await devtools.send("Performance.enable", { timeDomain: "threadTicks" });
/** What all tasks of the page have taken so far. */
async function taskMs(): Promise<number> {
  const { metrics } = await devtools.send("Performance.getMetrics");
  // The browser gives seconds. Without the metric the result is NaN, which shows in the report,
  // whereas 0 would look like a good figure.
  return 1000 * (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN);
}

const [longest, sums]: [number[], number[]] = [[], []];
for (let round = 0; round < ROUNDS; round += 1) {
  // From 298 down to 287, a different chat in each round and never the open one, 299.
  const index = CHATS - 2 - round;
  const before = await taskMs();
  longest.push(
    await longestPageTask(page, async () => {
      write(rooms[index], `News ${round}`);
      // The message counts as arrived once its text is in the chat's row. The pause after it
      // catches work that the page does later.
      await row(index).getByText(`News ${round}`).waitFor();
      await delay(300);
    }),
  );
  // The metric is a running total, so the difference is what this round took, including the pause.
  sums.push((await taskMs()) - before);
}
console.log(longest.map(Math.round).join(" "), "|", sums.map(Math.round).join(" "));
report("longest task for an incoming message with 300 chats", median(longest), "ms", MAX_TASK_MS);
// With Infinity as the limit the figure is only informative.
report("all tasks for an incoming message with 300 chats", median(sums), "ms", Infinity);

/** From the key press, which the browser dates, to the next frame. */
await page.evaluate(`{
  globalThis.keyWaits = [];
  addEventListener("keydown", ({ timeStamp }) =>
    requestAnimationFrame(() => setTimeout(() => keyWaits.push(performance.now() - timeStamp))), true);
}`);
const before = await taskMs();
const longestOfMany = await longestPageTask(page, async () => {
  for (let count = 0; count < MANY; count += 1) {
    // Steps of seven spread the messages over the list: 0, 7, up to 294, then 1, 8 and so on to
    // 281. No chat is hit twice, and the open one is left out.
    write(rooms[(count * 7) % CHATS], `Many ${count}`);
    // Not awaited, so that a busy page doesn't hold up the messages that follow.
    void page.keyboard.press("a");
    await delay(1000 / MANY_A_SECOND);
  }
});
/**
 * Includes what the key presses cost the page, not only the messages.
 */
const busyMs = (await taskMs()) - before;
const waits = (await page.evaluate("keyWaits")) as number[];
report("longest task while 14 messages arrive in a second", longestOfMany, "ms", MAX_TASK_MS);
report("all tasks for each of them", busyMs / MANY, "ms", Infinity);
report("a keystroke meanwhile, until it is drawn", median(waits), "ms", Infinity);
report("the slowest keystroke meanwhile", Math.max(...waits), "ms", Infinity);
