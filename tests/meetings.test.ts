import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Meeting } from "@corvane/client-sdk/meetings/records.ts";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test, vi } from "vitest";
import { connectTestModel } from "../platform/control-plane/models/testing/connectTestModel.ts";
import {
  startProviderServer,
  TEST_PROVIDER_KEY,
} from "../platform/control-plane/models/testing/providerServer.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";

const RATE = 16_000;

/** Three seconds of a voice-like tone, then one of silence, which the browser plays again and again. */
function speechFile(folder: string): string {
  const samples = 4 * RATE;
  const sound = Buffer.alloc(44 + samples * 2);
  sound.write("RIFF", 0);
  sound.writeUInt32LE(sound.length - 8, 4);
  sound.write("WAVEfmt ", 8);
  sound.writeUInt32LE(16, 16);
  [1, 1].forEach((value, at) => sound.writeUInt16LE(value, 20 + at * 2));
  sound.writeUInt32LE(RATE, 24);
  sound.writeUInt32LE(RATE * 2, 28);
  [2, 16].forEach((value, at) => sound.writeUInt16LE(value, 32 + at * 2));
  sound.write("data", 36);
  sound.writeUInt32LE(samples * 2, 40);
  for (let at = 0; at < 3 * RATE; at += 1) {
    const time = at / RATE;
    const voice = Math.sin(time * 1100) + Math.sin(time * 2400) / 2 + Math.sin(time * 5100) / 4;
    sound.writeInt16LE(Math.round(voice * 9000 * Math.abs(Math.sin(time * 12))), 44 + at * 2);
  }
  const file = path.join(folder, "speech.wav");
  writeFileSync(file, sound);
  return file;
}

test("a recording is heard, read and finished in its window, and survives a crash", async () => {
  const folder = mkdtempSync(path.join(tmpdir(), "corvane-microphone-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  using provider = await startProviderServer();
  await using app = await startSignedInApplication({
    locale: "en-US",
    browserSwitches: [
      "--use-fake-device-for-media-stream",
      `--use-file-for-fake-audio-capture=${speechFile(folder)}`,
    ],
  });
  const { workspace, plane } = app;
  connectTestModel(
    plane,
    { workspaceId: workspace.id, tenantId: workspace.tenantId },
    {
      baseUrl: provider.baseUrl,
      models: ["swift"],
      apiKey: TEST_PROVIDER_KEY,
      capability: "SPEECH",
      settings: { speechMode: "BATCH" },
    },
  );
  const newest = async (): Promise<Meeting | undefined> => {
    const command = { action: "list", page: 1, pageSize: 10 };
    return (await app.invoke<{ items: Meeting[] }>("meetings.request", workspace.id, command)).items[0];
  };
  const record = async (button: string): Promise<Page> => {
    const opened = app.page.context().waitForEvent("page");
    await app.page.getByRole("button", { name: button, exact: true }).first().click();
    return opened;
  };

  await app.open("/meetings");
  let window = await record("Record");
  await window.getByRole("img", { name: "The microphone hears you" }).waitFor();
  const begun = Date.now();
  const session = await app.page.context().newCDPSession(app.page);
  const { windowId } = await session.send("Browser.getWindowForTarget");
  await session.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "minimized" } });
  // The provider answers with the size of what it heard.
  await window
    .getByText(/\d+ bytes/)
    .first()
    .waitFor();
  await window.getByRole("textbox", { name: /note/ }).fill("Ask Legal");
  await window.keyboard.press("Enter");
  await window.getByRole("region", { name: "Transcript" }).getByText("Ask Legal").waitFor();
  const recorded = Date.now() - begun;
  await window.getByRole("button", { name: "Finish" }).click();
  await window.getByRole("slider", { name: "Position" }).waitFor();
  const first = await newest();
  expect(first).toMatchObject({ captureState: "STOPPED", noteCount: 1 });
  expect(first?.durationMs).toBeGreaterThan(recorded - 300);

  await window
    .getByRole("button", { name: /\d+ bytes/ })
    .first()
    .click();
  await window.getByRole("group", { name: "Player" }).getByRole("button", { name: "Pause" }).waitFor();
  await session.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });

  window = await record("Record");
  await window.getByRole("img", { name: "The microphone hears you" }).waitFor();
  await vi.waitFor(async () => expect((await newest())?.durationMs).toBeGreaterThan(1000), 20_000);
  const second = await newest();
  await app.quit("SIGKILL");
  await app.restart();
  window = await record("Continue");
  await window.getByRole("img", { name: "The microphone hears you" }).waitFor();
  await window.getByRole("button", { name: "Finish" }).click();
  await window.getByRole("slider", { name: "Position" }).waitFor();
  const finished = await newest();
  expect(finished).toMatchObject({ id: second?.id, captureState: "STOPPED" });
  expect(finished?.durationMs).toBeGreaterThan(second?.durationMs ?? Infinity);
});
