/** A room with 50,000 messages against one with 100, in the real window: opening it, and scrolling up through it. */
import { setTimeout as delay } from "node:timers/promises";
import type { ListedRoom } from "@corvane/client-sdk/groupChats/records.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { joinWorkspace } from "../platform/control-plane/workspaces/membership.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { median, report } from "./report.ts";

const ROUNDS = 9;
const TURNS = 60;
const FRAMES = 240;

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
  const start = plane.now() - count * 1000;
  const texts = [
    "Looks good to me.",
    "**Three points**\n\n1. tax\n2. rates\n3. fairs",
    "收到，今天下午对一下。https://example.com/plan",
  ];
  plane.sql
    .run`WITH RECURSIVE places (place) AS (SELECT 1 UNION ALL SELECT place + 1 FROM places WHERE place < ${count})
    INSERT INTO chat_messages (room_id, sequence, id, sender_type, sender_id, sender_name, content, details, created_at)
    SELECT ${id}, place, printf('%08x-0000-7000-8000-%s', place, substr(${id}, -12)), 'MEMBER',
      CASE place % 4 WHEN 0 THEN ${app.actorId} ELSE ${colleague} END, 'Ann',
      CASE place % 3 WHEN 0 THEN ${texts[0] ?? ""} WHEN 1 THEN ${texts[1] ?? ""} ELSE ${texts[2] ?? ""} END, '{}', ${start} + place * 1000
    FROM places`;
  plane.sql.run`UPDATE chat_rooms SET latest_sequence = ${count} WHERE id = ${id}`;
  plane.sql.run`UPDATE chat_participants SET read_sequence = ${count} WHERE room_id = ${id}`;
  return id;
}
interface Measured {
  readonly openMs: number;
  readonly frameMs: number;
  readonly longestTaskMs: number;
  readonly rows: number;
}

async function measure(id: string, other: string): Promise<Measured> {
  const opened: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    await page.locator(`[data-chat-id="${other}"]`).click();
    await page
      .locator(`[data-message-id$="${other.slice(-12)}"]`)
      .last()
      .waitFor();
    await delay(200);
    opened.push(
      await page.evaluate<number>(`new Promise((resolve) => {
        const start = performance.now();
        document.querySelector('[data-chat-id="${id}"]').click();
        const look = () => document.querySelector('[data-message-id$="${id.slice(-12)}"]')
          ? resolve(performance.now() - start) : requestAnimationFrame(look);
        look();
      })`),
    );
  }
  await page.getByRole("log").hover();
  const frames = page.evaluate<number[]>(`new Promise((resolve) => {
    const frames = [];
    let last = performance.now();
    const next = (now) => {
      frames.push(now - last);
      last = now;
      if (frames.length < ${FRAMES}) requestAnimationFrame(next);
      else resolve(frames);
    };
    requestAnimationFrame(next);
  })`);
  for (let turn = 0; turn < TURNS; turn += 1) {
    await page.mouse.wheel(0, -600);
    await delay(40);
  }
  const sorted = (await frames).toSorted((one, two) => one - two);
  return {
    openMs: median(opened),
    frameMs: sorted[Math.floor(sorted.length * 0.95)] ?? Number.NaN,
    longestTaskMs: Math.max(0, ...(await page.evaluate<number[]>("longTasks.splice(0)"))),
    rows: await page.locator("[data-message-id]").count(),
  };
}

const [short, long] = [await createRoom(100), await createRoom(50_000)];
await page.setViewportSize({ width: 1280, height: 820 });
await app.open("/group-chat");
// Only tasks of more than 50 ms are reported.
await page.evaluate(
  `globalThis.longTasks = [], new PerformanceObserver((list) => longTasks.push(...list.getEntries().map((task) => task.duration))).observe({ type: "longtask" })`,
);
const small = await measure(short, long);
const large = await measure(long, short);
report("opening 50,000 messages, against 1.5 times 100 messages", large.openMs, "ms", 1.5 * small.openMs);
report(
  "scrolling up: 95th percentile of frames, against 1.5 times 100 messages",
  large.frameMs,
  "ms",
  1.5 * small.frameMs,
);
report(
  "longest task of the page (0 = none above 50 ms)",
  Math.max(small.longestTaskMs, large.longestTaskMs),
  "ms",
  50,
);
report("messages on the page after scrolling", large.rows, "rows", 150);
