/**
 * `npm run node -- tests/torture/meetingHour.ts [MINUTES] [SPEED]`: an hour of speech in the real window,
 * while somebody wants to leave, the network swallows everything and the application is killed three times.
 * All that was said while it recorded must then be on the server, to the second.
 *
 * The microphone is replaced and speaks faster than people do; everything after it is the product's own.
 */
import "../support/build.ts";
import assert from "node:assert/strict";
import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { MeetingAudioChunk } from "@corvane/client-sdk/meetings/liveProtocol.ts";
import type { Meeting } from "@corvane/client-sdk/meetings/records.ts";
import type { Page } from "playwright-core";
import { nextWindow } from "../support/application.ts";
import { startConnection } from "../support/connection.ts";
import { startSignedInApplication } from "../support/signedInApplication.ts";

const RATE = 16_000;
/** Samples count up to here and begin again, so that a lost, doubled or moved one shows. */
const PERIOD = 30_011;

const [minutes = 60, speed = 40] = process.argv.slice(2).map(Number);

using connection = await startConnection();
await using app = await startSignedInApplication({
  locale: "en-US",
  browserSwitches: ["--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"],
  connectThrough(baseUrl) {
    connection.target = baseUrl;
    return connection.address;
  },
});
const sales = { name: "Sales", slug: "sales", workItemPrefix: "SALES", avatar: null };
await app.client.createWorkspaceV1(sales, app.accessToken());

/** Speaks from that sample on, for as long as the product listens, and notes what it has said. */
const replaceMicrophone = (page: Page, from: number) =>
  page.evaluate(`{
    const voice = (globalThis.voice = { said: ${from}, speed: 1 });
    const { close } = AudioContext.prototype;
    AudioContext.prototype.close = function () {
      clearInterval(this.speaking);
      return close.call(this);
    };
    globalThis.AudioWorkletNode = function (context) {
      const node = new GainNode(context);
      node.port = {};
      let last = performance.now();
      context.speaking = setInterval(() => {
        const now = performance.now();
        for (let due = ((now - last) / 1000) * ${RATE} * voice.speed; due >= 1024; due -= 1024) {
          const samples = Float32Array.from({ length: 1024 }, (_, at) => ((voice.said + at) % ${PERIOD}) / 0x7fff);
          node.port.onmessage({ data: samples });
          voice.said += samples.length;
          last += (1024 / ${RATE} / voice.speed) * 1000;
        }
      }, 10);
      return node;
    };
  }`);

const said = () => app.page.evaluate<number>("voice.said");

/** What was said while the application recorded, by sample. */
const recorded: { readonly from: number; readonly to: number }[] = [];
let begun = 0;

/** How much of the recording is on this computer's disk or on the server. */
async function savedSamples(): Promise<number> {
  const { tenantId, id } = app.workspace;
  const { items } = await app.client.listMeetingsV2(tenantId, id, 1, 10, "", app.accessToken());
  let saved = items[0]?.samples ?? 0;
  const folder = path.join(app.instance.userData, "meeting-capture");
  const names = await readdir(folder, { recursive: true });
  const numbers = names.flatMap((name) => /\.(\d+)\.json$/.exec(name)?.[1] ?? []).map(Number);
  const newest = names.find((name) => name.endsWith(`.${Math.max(...numbers)}.json`));
  // The server may have got it meanwhile.
  const chunk = newest && (await readFile(path.join(folder, newest), "utf8").catch(() => undefined));
  if (chunk) {
    const { sampleStart, bytes } = JSON.parse(chunk) as MeetingAudioChunk;
    saved = Math.max(saved, sampleStart + bytes / 2);
  }
  return saved;
}

/**
 * At first fast, then at the pace of people until the application keeps up with it: a busy machine takes two
 * pieces a second at once, but not eighty.
 */
async function speakUntil(share: number): Promise<void> {
  const end = share * minutes * 60 * RATE;
  await app.page.evaluate(`{ voice.speed = ${speed}; }`);
  while ((await said()) < end) await delay(50);
  await app.page.evaluate("{ voice.speed = 1; }");
  const before = recorded.reduce((sum, { from, to }) => sum + to - from, 0);
  const allowed = (recorded.length + 1) * RATE;
  while (before + (await said()) - begun - (await savedSamples()) > allowed) await delay(100);
}

async function record(button: string): Promise<Page> {
  await replaceMicrophone(app.page, begun);
  const opened = nextWindow(app.page, "meeting-window");
  await app.page.getByRole("button", { name: button, exact: true }).first().click();
  const window = await opened;
  await window.getByRole("img", { name: "The microphone hears you" }).waitFor();
  return window;
}

async function kill(): Promise<void> {
  const to = await said();
  await app.quit("SIGKILL");
  recorded.push({ from: begun, to });
  console.log(`Killed after ${Math.round(to / RATE)} s${connection.isLost ? ", without a network" : ""}.`);
  // What is said now is nobody's.
  begun = to + 10 * RATE;
  if (connection.isLost) connection.restore();
  await app.restart();
}

const question = () => app.page.getByRole("alertdialog", { name: "A meeting is being recorded" });
const stay = () => question().getByRole("button", { name: "Keep recording" }).click();

async function tryToLeave(window: Page): Promise<void> {
  await app.page.getByRole("button", { name: app.workspace.name }).first().click();
  await app.page.getByText("Sales", { exact: true }).click();
  await stay();
  await app.invoke("shell.closeWindow");
  await stay();
  await app.page.keyboard.press("Control+F5");
  await stay();
  await window.close();
}

await app.open("/meetings");
let window = await record("Record");
await speakUntil(0.1);
await tryToLeave(window);
await speakUntil(0.2);
connection.isLost = true;
await speakUntil(0.35);
await kill();

window = await record("Continue");
await speakUntil(0.5);
await tryToLeave(window);
await kill();

window = await record("Continue");
await speakUntil(0.6);
connection.isLost = true;
await speakUntil(0.7);
connection.restore();
await speakUntil(0.8);
await kill();

window = await record("Continue");
await speakUntil(0.9);
connection.isLost = true;
await speakUntil(1);
await window.getByRole("button", { name: "Finish" }).click();
await question().waitFor({ state: "hidden" });
recorded.push({ from: begun, to: await said() });
await delay(2000);
connection.restore();

const newest = async (): Promise<Meeting | undefined> => {
  const command = { action: "list", page: 1, pageSize: 10 };
  const { items } = await app.invoke<{ items: Meeting[] }>("meetings.request", app.workspace.id, command);
  assert.equal(items.length, 1);
  return items[0];
};
let meeting: Meeting | undefined;
while (meeting?.captureState !== "STOPPED") {
  await delay(500);
  meeting = await newest().catch(() => undefined);
}

const { id: workspaceId, tenantId } = app.workspace;
const url = `${app.plane.baseUrl()}/v2/tenants/${tenantId}/workspaces/${workspaceId}/meetings/${meeting.id}/audio`;
const response = await fetch(url, { headers: { Authorization: `Bearer ${app.accessToken()}` } });
const sound = Buffer.from(await response.arrayBuffer()).subarray(44);

let at = 0;
const sampleAt = (index: number) => sound.readInt16LE(index * 2);
for (const { from, to } of recorded) {
  const start = at;
  // Numbers change a little on their way through the page's.
  while (at * 2 < sound.length && Math.abs(sampleAt(at) - ((from + at - start) % PERIOD)) <= 1) at += 1;
  const missing = (to - from - (at - start)) / RATE;
  console.log(
    `${Math.round((to - from) / RATE)} s were said, of which ${Math.max(0, missing).toFixed(2)} s are missing.`,
  );
  assert(missing < 1, "More than the last moment is missing.");
}
assert.equal(at * 2, sound.length, "There is more than was said.");
console.log(`${(sound.length / 2 / RATE / 60).toFixed(1)} minutes arrived.`);
