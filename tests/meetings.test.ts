/*
 * Records meetings from a simulated microphone and checks that the sound survives kills of the
 * application, a lost connection and attempts to leave. The first test has a speech provider and
 * follows recordings through their own window, from live transcript to playback. The second cuts
 * the connection, makes three recordings, kills the application and expects them to arrive after a
 * restart. Both compare what the page shows with the meetings the control plane lists.
 */
import type { Meeting } from "@corvane/client-sdk/meetings/records.ts";
import type { Locator, Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { connectTestModel } from "../platform/control-plane/models/testing/connectTestModel.ts";
import {
  startProviderServer,
  TEST_PROVIDER_KEY,
} from "../platform/control-plane/models/testing/providerServer.ts";
import { nextWindow } from "./support/application.ts";
import { startConnection } from "./support/connection.ts";
import { createSpeakingMicrophone } from "./support/microphone.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";

/** Or longer: the page of a busy machine may skip seconds. */
const untilRecorded = (area: Page | Locator, seconds: number) =>
  area
    .getByRole("timer")
    .filter({ hasText: new RegExp(`^(?!0:0[0-${seconds - 1}])\\d`) })
    .waitFor();

test("a recording is heard, read and finished in its window, and survives a crash", async () => {
  using microphone = createSpeakingMicrophone();
  using provider = await startProviderServer();
  await using app = await startSignedInApplication({
    locale: "en-US",
    browserSwitches: microphone.browserSwitches,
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
  // Takes the first entry of the list, which is ordered with the latest meeting first. The result
  // is undefined while there are no meetings.
  const newest = async (): Promise<Meeting | undefined> => {
    const command = { action: "list", page: 1, pageSize: 10 };
    return (await app.invoke<{ items: Meeting[] }>("meetings.request", workspace.id, command)).items[0];
  };
  // The wait for the window starts before the click, because a window that opened sooner could be
  // missed.
  const record = async (button: string): Promise<Page> => {
    const opened = nextWindow(app.page, "meeting-window");
    await app.page.getByRole("button", { name: button, exact: true }).first().click();
    return opened;
  };

  // A second workspace is needed later, when the test tries to switch away during a recording.
  const sales = { name: "Sales", slug: "sales", workItemPrefix: "SALES", avatar: null };
  await app.client.createWorkspaceV1(sales, app.accessToken());
  await app.open("/meetings");
  // Reassigned below, since a new recording and a continued one each open another window.
  let window = await record("Record");
  await window.getByRole("img", { name: "The microphone hears you" }).waitFor();
  const begun = Date.now();
  const session = await app.page.context().newCDPSession(app.page);
  const { windowId } = await session.send("Browser.getWindowForTarget");
  // The main window is minimized while the recording runs, so the transcript and the full length
  // below also show that it goes on when the window is hidden.
  await session.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "minimized" } });
  // The provider answers with the size of what it heard.
  await window
    .getByText(/\d+ bytes/)
    .first()
    .waitFor();
  await window.getByRole("textbox", { name: /note/ }).fill("Ask Legal");
  await window.keyboard.press("Enter");
  await window.getByRole("region", { name: "Transcript" }).getByText("Ask Legal").waitFor();
  // Measured from the moment the microphone was seen to hear, which is after the recording began.
  // The saved length should therefore hardly fall below it, and 300 ms are allowed for the end.
  const recorded = Date.now() - begun;
  await window.getByRole("button", { name: "Finish" }).click();
  await window.getByRole("slider", { name: "Position" }).waitFor();
  const first = await newest();
  expect(first).toMatchObject({ captureState: "STOPPED", noteCount: 1 });
  expect(first?.durationMs).toBeGreaterThan(recorded - 300);

  // Clicking a passage of the transcript starts playback, which the Pause button proves.
  await window
    .getByRole("button", { name: /\d+ bytes/ })
    .first()
    .click();
  await window.getByRole("group", { name: "Player" }).getByRole("button", { name: "Pause" }).waitFor();
  await session.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });

  window = await record("Record");
  await window.getByRole("img", { name: "The microphone hears you" }).waitFor();
  // More than a second must have reached the control plane before the kill, or there would be
  // nothing to continue from.
  await vi.waitFor(async () => expect((await newest())?.durationMs).toBeGreaterThan(1000));
  const second = await newest();
  await app.quit("SIGKILL");
  await app.restart();
  window = await record("Continue");
  await window.getByRole("img", { name: "The microphone hears you" }).waitFor();
  await window.getByRole("button", { name: "Finish" }).click();
  await window.getByRole("slider", { name: "Position" }).waitFor();
  const finished = await newest();
  expect(finished).toMatchObject({ id: second?.id, captureState: "STOPPED" });
  // The length must grow beyond what was stored before the kill, so the old sound is kept and the
  // new is added. If the earlier length is missing, Infinity makes the check fail rather than pass
  // by accident.
  expect(finished?.durationMs).toBeGreaterThan(second?.durationMs ?? Infinity);

  // Neither another workspace nor closing or reloading the main window ends a recording unasked.
  await app.open("/meetings");
  window = await record("Record");
  await window.getByRole("img", { name: "The microphone hears you" }).waitFor();
  // One locator serves four questions: for switching workspace, closing, reloading, and closing
  // once more.
  const question = app.page.getByRole("alertdialog", { name: "A meeting is being recorded" });
  await app.page.getByRole("button", { name: workspace.name }).first().click();
  await app.page.getByText("Sales", { exact: true }).click();
  await question.getByRole("button", { name: "Keep recording" }).click();
  await app.invoke("shell.closeWindow");
  await question.getByRole("button", { name: "Keep recording" }).click();
  await app.page.keyboard.press("Control+F5");
  await question.getByRole("button", { name: "Keep recording" }).click();
  // After three refusals the same recording must still be hearing the microphone.
  await window.getByRole("img", { name: "The microphone hears you" }).waitFor();
  await app.invoke("shell.closeWindow");
  // Set up before the answer is given, because the page may close as soon as the button is
  // pressed.
  const closed = app.page.waitForEvent("close");
  await question.getByRole("button", { name: "End the recording" }).click();
  await closed;
  await app.restart();
  // What was said last may only arrive now.
  await vi.waitFor(async () => expect(await newest()).toMatchObject({ captureState: "STOPPED" }));
  // The last recording was stopped too, so without this a list that still ended at the earlier
  // meeting would pass.
  expect((await newest())?.id).not.toBe(finished?.id);
});

test("meetings that are recorded one after another without a connection arrive, though the application is killed", async () => {
  using microphone = createSpeakingMicrophone();
  using connection = await startConnection();
  await using app = await startSignedInApplication({
    locale: "en-US",
    browserSwitches: microphone.browserSwitches,
    // Puts the controllable connection between the application and the control plane: it forwards
    // to the real address, and the application is given its own.
    connectThrough(baseUrl) {
      connection.target = baseUrl;
      return connection.address;
    },
  });
  await app.open("/meetings");
  const record = app.page.getByRole("button", { name: "Record", exact: true });
  const opened = nextWindow(app.page, "meeting-window");
  await record.click();
  const window = await opened;
  await window.getByRole("img", { name: "The microphone hears you" }).waitFor();
  connection.isLost = true;
  // The pattern built for 3 rejects 0:00 to 0:02 and accepts 0:03 or anything later, such as 0:10.
  await untilRecorded(window, 3);
  await window.getByRole("button", { name: "Finish" }).click();

  // With the connection lost, the second and third recordings are followed in this region of the
  // main window, not in a window of their own.
  const waiting = app.page.getByRole("region", { name: "Recording" });
  const recordFor = async (seconds: number) => {
    await record.click();
    await untilRecorded(waiting, seconds);
  };
  await recordFor(2);
  await waiting.getByRole("button", { name: "Finish" }).click();
  // This one is left running, so the kill hits it in the middle.
  await recordFor(4);
  // The second one's sound is there, too, under a key of its own.
  const savedSamples = () =>
    app.page.evaluate<number>(`new Promise((resolve) => {
      const opening = indexedDB.open("cvn.unsent-recordings");
      opening.onsuccess = () => {
        const reading = opening.result.transaction("pieces").objectStore("pieces").getAllKeys();
        reading.onsuccess = () => {
          const recordings = Map.groupBy(reading.result, ([_scope, id]) => id);
          resolve(recordings.size < 2 ? 0 : reading.result.at(-1)[2]);
        };
      };
    })`);
  // The value is the last part of the last stored key, and stays 0 until pieces of two recordings
  // are stored. It must pass 48,000 samples, which stands for the 3000 ms expected of the third
  // recording below.
  await expect.poll(savedSamples).toBeGreaterThan(3 * 16_000);
  await app.quit("SIGKILL");
  await app.restart();
  connection.restore();
  // Lists the lengths of stopped meetings and leaves out those still open, so the count reaches
  // three once the interrupted one is closed as well.
  const arrived = async () => {
    const command = { action: "list", page: 1, pageSize: 10 };
    const { items } = await app.invoke<{ items: Meeting[] }>("meetings.request", app.workspace.id, command);
    return items.flatMap(({ captureState, durationMs }) => (captureState === "STOPPED" ? durationMs : []));
  };
  await vi.waitFor(async () => expect(await arrived()).toHaveLength(3));
  // The list starts with the latest, so the names run backwards. A missing entry becomes 0 and
  // fails its check.
  const [third = 0, second = 0, first = 0] = await arrived();
  expect(first).toBeGreaterThanOrEqual(3000);
  expect(second).toBeGreaterThanOrEqual(2000);
  expect(third).toBeGreaterThan(3000);
});
