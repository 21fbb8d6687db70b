/** From a new sentence on the server to its place in the meeting's window, against a bare event and one request. */
import { announceMeeting, findMeeting } from "../platform/control-plane/meetings/store.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { seedMeetings } from "../tests/tour/seeds/meetings.ts";
import { median, report } from "./report.ts";

/**
 * Times how long a new sentence takes from the database of the control plane to the text of the
 * meeting's window. A script in the window notes when the event arrives and when the sentence
 * appears, while this process writes one sentence per round and collects the times. The yardstick
 * is the arrival of the event plus one transcript request made from the same window, and twice its
 * median is the limit.
 */
const SENTENCES = 60;

await using app = await startSignedInApplication();
const { plane, workspace, actorId, page } = app;
const { live: id } = await seedMeetings(app);
const meeting = findMeeting(plane, id);
if (!meeting) throw new Error("There is no meeting.");

/**
 * Starts to wait before the window is asked for, so that a window which opens quickly isn't
 * missed.
 */
const opened = page.context().waitForEvent("page");
const scope = { tenantId: workspace.tenantId, workspaceId: workspace.id, actorId };
await app.invoke("meetingWindow.request", {
  action: "open",
  id,
  title: "Meeting",
  context: { scope, locale: "zh-CN", appearance: "light" },
});
const window = await opened;
// Once this sentence is on the page, the window has loaded its transcript and the first round
// doesn't include that.
await window.getByRole("region").getByText("大家好").waitFor();

// Both processes add timeOrigin to their clock, which makes times from the window and from this
// process comparable. The ??= keeps the first moment, however many events or changes follow.
await window.evaluate(`(() => {
  const now = () => performance.timeOrigin + performance.now();
  globalThis.seen = {};
  corvaneDesktop.realtime.onMessage(({ kind }) => {
    if (kind === "event") seen.event ??= now();
  });
  new MutationObserver(() => {
    if (seen.text && document.body.textContent.includes(seen.text)) seen.shown ??= now();
  }).observe(document.body, { subtree: true, childList: true, characterData: true });
})()`);

const timings: { readonly event: number; readonly shown: number; readonly request: number }[] = [];
for (let seq = 2; seq < SENTENCES + 2; seq += 1) {
  const text = `第 ${seq} 句话。`;
  // Has to come before the insert: the fresh object drops the times of the last round and tells
  // the observer which text to look for.
  await window.evaluate(`seen = { text: ${JSON.stringify(text)} }`);
  const utterance = { seq, startMs: seq * 3000, endMs: seq * 3000 + 2500, text, jobId: "1", speakerId: "1" };
  const start = performance.timeOrigin + performance.now();
  // The sentence and its announcement share a transaction, so that the event doesn't go out
  // without the row it speaks of.
  plane.transaction(() => {
    plane.sql
      .run`INSERT INTO meeting_utterances VALUES (${id}, ${seq}, ${text}, ${JSON.stringify(utterance)})`;
    announceMeeting(plane, meeting, "transcript.changed");
  });
  // Asks for what comes after the previous sentence, so the answer has just the new one.
  const command = JSON.stringify({ action: "transcript", id, after: seq - 1 });
  // The polling doesn't blur the result, because the observer has already noted the time. The
  // pause of 50 ms keeps the timed request apart from what the window does upon the new text.
  const { event, shown, request } = await window.evaluate<(typeof timings)[number]>(`(async () => {
    while (!seen.shown) await new Promise((resolve) => setTimeout(resolve, 20));
    await new Promise((resolve) => setTimeout(resolve, 50));
    const asked = performance.now();
    await corvaneDesktop.meetings.request("${workspace.id}", ${command});
    return { event: seen.event, shown: seen.shown, request: performance.now() - asked };
  })()`);
  timings.push({ event: event - start, shown: shown - start, request });
}
/**
 * Added up per round before the median is taken. An event after 8 ms and a request of 4 ms make 12
 * ms, which allows 24 ms for the text.
 */
const bare = median(timings.map(({ event, request }) => event + request));
report("New text in the meeting's window", median(timings.map(({ shown }) => shown)), "ms", bare * 2);
console.log(`A bare event and one request take ${bare.toFixed(2)} ms.`);
