/**
 * A room with 50,000 messages against one with 100, in the real window: opening it, and scrolling up through it.
 * Measured is the processor time of the page's thread, which other work on this machine doesn't change.
 */
import { setTimeout as delay } from "node:timers/promises";
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { joinWorkspace } from "../platform/control-plane/workspaces/membership.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { median, report } from "./report.ts";
import { longestPageTask } from "./support/pageTasks.ts";

const ROUNDS = 9;
/** The small room has no more to scroll through. */
const TURNS = 8;

// Disposed when the module ends, also after an error, so there is no explicit shutdown below.
await using app = await startSignedInApplication();
const { page, plane, workspace } = app;
const colleague = createAccount(plane, "colleague@example.com").id;
joinWorkspace(plane, workspace.id, colleague, "MEMBER");

async function createRoom(count: number): Promise<string> {
  const { id } = await app.invoke<ListedRoom>("groupChats.createRoom", workspace.id, {
    title: `${count} messages`,
    description: "",
    visibility: "PRIVATE",
    participants: [{ id: colleague, type: "MEMBER" }],
  });
  // Messages lie one second apart and places count from 1, so the last one, at start + count *
  // 1000, carries the plane's current time.
  const start = plane.now() - count * 1000;
  const texts = [
    "Looks good to me.",
    "**Three points**\n\n1. tax\n2. rates\n3. fairs",
    "收到，今天下午对一下。https://example.com/plan",
  ];
  // One statement generates and inserts all rows, without a request per message. An id is the
  // place in hex followed by the last twelve characters of the room's id: place 255 gives
  // 000000ff-0000-7000-8000-…. measure() relies on that ending to tell whose messages the page
  // shows. Every fourth message is the member's own, and the three texts take turns.
  plane.sql
    .run`WITH RECURSIVE places (place) AS (SELECT 1 UNION ALL SELECT place + 1 FROM places WHERE place < ${count})
    INSERT INTO chat_messages (room_id, sequence, id, sender_type, sender_id, sender_name, content, details, created_at)
    SELECT ${id}, place, printf('%08x-0000-7000-8000-%s', place, substr(${id}, -12)), 'MEMBER',
      CASE place % 4 WHEN 0 THEN ${app.actorId} ELSE ${colleague} END, 'Ann',
      CASE place % 3 WHEN 0 THEN ${texts[0] ?? ""} WHEN 1 THEN ${texts[1] ?? ""} ELSE ${texts[2] ?? ""} END, '{}', ${start} + place * 1000
    FROM places`;
  // The rows went in past the code that sends messages, so the room's latest sequence has to be
  // set by hand to the last place inserted.
  plane.sql.run`UPDATE chat_rooms SET latest_sequence = ${count} WHERE id = ${id}`;
  // Everyone in the room has read everything, so neither room opens with unread messages.
  plane.sql.run`UPDATE chat_participants SET read_sequence = ${count} WHERE room_id = ${id}`;
  return id;
}

const devtools = await page.context().newCDPSession(page);
// Has to come before the first Performance.getMetrics. The time domain makes durations count the
// thread's processor time instead of elapsed time.
await devtools.send("Performance.enable", { timeDomain: "threadTicks" });
/** What all tasks of the page have taken so far. */
async function taskMs(): Promise<number> {
  const { metrics } = await devtools.send("Performance.getMetrics");
  // The metric is in seconds. If it is missing, NaN carries through to the result, where a 0 would
  // look like a very fast page.
  return 1000 * (metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN);
}

interface Measured {
  readonly openMs: number;
  readonly scrollMs: number;
  readonly longestTaskMs: number;
}

async function measure(id: string, other: string): Promise<Measured> {
  const [opened, scrolled]: [number[], number[]] = [[], []];
  const longestTaskMs = await longestPageTask(page, async () => {
    for (let round = 0; round < ROUNDS; round += 1) {
      // Each round starts from the other room, so that the click measured below really switches
      // rooms. Waiting for a message with the other room's ending shows that the switch has
      // happened.
      await page.locator(`[data-chat-id="${other}"]`).click();
      await page
        .locator(`[data-message-id$="${other.slice(-12)}"]`)
        .last()
        .waitFor();
      // Lets work left over from showing the other room finish before the counter is read.
      await delay(200);
      const before = await taskMs();
      // Click and waiting run inside the page in a single call, which looks once per frame for a
      // message of the wanted room. Polling from outside would add protocol work to the thread
      // being measured.
      await page.evaluate(`new Promise((resolve) => {
      document.querySelector('[data-chat-id="${id}"]').click();
      const look = () => document.querySelector('[data-message-id$="${id.slice(-12)}"]')
        ? resolve() : requestAnimationFrame(look);
      look();
    })`);
      // Ends the opening and starts the scrolling, so that no work between them is lost or counted
      // twice.
      const shown = await taskMs();
      opened.push(shown - before);
      // Wheel events go to whatever lies under the pointer, so it has to be over the message log
      // first.
      await page.getByRole("log").hover();
      for (let turn = 0; turn < TURNS; turn += 1) {
        // A negative distance scrolls up. Eight turns of 600 pixels make 4,800 pixels a round.
        await page.mouse.wheel(0, -600);
        await delay(40);
      }
      // Processor time per turn of the wheel, including what the page does in the pauses between
      // turns.
      scrolled.push(((await taskMs()) - shown) / TURNS);
    }
  });
  return {
    openMs: median(opened),
    scrollMs: median(scrolled),
    longestTaskMs,
  };
}

const [short, long] = [await createRoom(100), await createRoom(50_000)];
await page.setViewportSize({ width: 1280, height: 820 });
await app.open("/group-chat");
/**
 * Each room serves as the other's starting point, so both measurements switch between the same two
 * rooms.
 */
const small = await measure(short, long);
const large = await measure(long, short);
report("opening 50,000 messages, against 1.5 times 100 messages", large.openMs, "ms", 1.5 * small.openMs);
report(
  "scrolling up by 600 pixels, against 1.5 times 100 messages",
  large.scrollMs,
  "ms",
  1.5 * small.scrollMs,
);
// The worst task of either room counts, with a fixed limit, since a long task holds up the page
// however large the room is.
report("longest task of opening and scrolling", Math.max(small.longestTaskMs, large.longestTaskMs), "ms", 50);
