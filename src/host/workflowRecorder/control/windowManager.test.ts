/*
 * Runs the floating window's manager against fake windows, a mocked input capture and a position
 * file in a temporary folder. The tests call it as the recording page, the floating window or a
 * change of identity would, then look at its snapshot, the messages sent to the main window and
 * the fate of the opened windows. Promises settled by hand hold the capture's start open, so that
 * another call can overtake it.
 */
import { mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import type { DesktopAuthState } from "../../../shared/identity/authState.ts";
import {
  DESKTOP_SHELL_COMMAND_CHANNEL,
  DESKTOP_WORKFLOW_RECORDER_CONTROL_COMMAND_CHANNEL,
} from "../../../shared/ipc/channels.ts";
import { fakeWindow } from "../../testing/fakeShell.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { visibleBounds } from "./placement.ts";
import { ShellWorkflowRecorderControlWindowManager } from "./windowManager.ts";

const opening = { sessionId: "one", workspaceId: "workspace", startedAt: 1 };

async function setUp() {
  const folder = await temporaryFolder();
  const positionFile = path.join(folder, "recordings", "control-window.json");
  const main = fakeWindow();
  const opened: ReturnType<typeof fakeWindow>[] = [];
  const input = {
    start: vi.fn(async () => true),
    stop: vi.fn(async () => {}),
    dispose: vi.fn(),
    abandon: vi.fn(),
  };
  const manager = new ShellWorkflowRecorderControlWindowManager({
    windows: {
      // Calls `created` before it resolves, as the manager takes hold of its window there.
      async open({ created }) {
        const window = fakeWindow();
        opened.push(window);
        created?.(window);
        return window;
      },
    },
    mainWindow: () => main,
    allWindows: () => [main],
    showMainWindow: vi.fn(),
    positionFile,
    createInputCapture: () => input,
    abandon: input.abandon,
  });
  return { manager, main, opened, input, positionFile };
}

test("the floating window's commands reach the page that records, in the phases that allow them", async () => {
  const { manager, main, opened, input } = await setUp();
  expect(await manager.open(opening)).toMatchObject({ phase: "recording", externalInputAvailable: true });
  await expect(manager.open({ ...opening, sessionId: "two" })).rejects.toThrow("ALREADY_ACTIVE");
  await expect(manager.command("one", "resume")).rejects.toThrow("STATE_INVALID");
  // Commands only pass through: the phase stays "recording" until the page's own update says
  // "paused".
  await manager.command("one", "pause");
  await manager.update({ sessionId: "one", phase: "paused", elapsedMs: 1234.6 });
  expect(manager.snapshot()).toMatchObject({ phase: "paused", elapsedMs: 1235 });
  await manager.command("one", "stop");
  // The first stop has set the phase to "stopping", in which no command is allowed.
  await expect(manager.command("one", "stop")).rejects.toThrow("STATE_INVALID");
  expect(input.stop).toHaveBeenCalled();

  expect(await manager.update({ sessionId: "one", phase: "completed", elapsedMs: 2000 })).toBeNull();
  expect([manager.snapshot(), opened[0]?.destroyed]).toEqual([null, true]);
  const sent = main.sent.filter(([channel]) =>
    [DESKTOP_WORKFLOW_RECORDER_CONTROL_COMMAND_CHANNEL, DESKTOP_SHELL_COMMAND_CHANNEL].includes(channel),
  );
  // The last one comes from the completed update: no identity state has arrived, so the
  // recording's own workspace counts as the open one.
  expect(sent.map(([, value]) => value)).toEqual([
    { sessionId: "one", command: "pause" },
    { sessionId: "one", command: "stop" },
    "workflow-recorder.open",
  ]);
});

test("a recording that is paused while the system's input still starts stays paused", async () => {
  const { manager, input } = await setUp();
  await manager.open(opening);
  await manager.update({ sessionId: "one", phase: "paused", elapsedMs: 1 });
  const started = Promise.withResolvers<boolean>();
  input.start.mockReturnValueOnce(started.promise);
  // Waits for the capture to start, and is overtaken by the pause on the next line.
  const resumed = manager.update({ sessionId: "one", phase: "recording", elapsedMs: 1 });
  await manager.update({ sessionId: "one", phase: "paused", elapsedMs: 2 });
  started.resolve(false);
  // The late answer changes nothing: the resumed update returns the state that the pause has set,
  // with 2 and not 1 elapsed.
  expect(await resumed).toMatchObject({ phase: "paused", elapsedMs: 2 });
});

test("no floating window outlives the page that records, not even one that was still opening", async () => {
  const { manager, opened, input } = await setUp();
  await manager.open(opening);
  await manager.release();
  expect([manager.snapshot(), opened[0]?.destroyed]).toEqual([null, true]);

  const started = Promise.withResolvers<boolean>();
  input.start.mockReturnValueOnce(started.promise);
  const second = manager.open({ ...opening, sessionId: "two" });
  // Runs while `open` still waits for the capture: the state is there already, the window is not.
  const released = manager.release();
  started.resolve(true);
  await expect(second).rejects.toThrow();
  // The second window was still created, and destroyed at once because its recording was over.
  expect(opened.every(({ destroyed }) => destroyed)).toBe(true);
  expect(input.stop).toHaveBeenLastCalledWith("two");
  await released;
  // Once for each, although the failed `open` stops the input of "two" a second time.
  expect(input.abandon.mock.calls).toEqual([["one"], ["two"]]);
});

test("a recording ends when its user signs out, and not when they look into another workspace", async () => {
  const { manager, main, opened, input } = await setUp();
  await manager.open(opening);
  // The recording's workspace is among them, which is enough; it needn't be the open one.
  const signedIn = { authenticated: true, workspaces: [{ id: "other" }, { id: "workspace" }] };
  await manager.reconcile(signedIn as DesktopAuthState);
  expect([manager.snapshot()?.phase, opened[0]?.destroyed]).toEqual(["recording", false]);

  await manager.reconcile({ authenticated: false } as DesktopAuthState);
  expect([manager.snapshot(), opened[0]?.destroyed]).toEqual([null, true]);
  expect(main.sent).toContainEqual([
    DESKTOP_WORKFLOW_RECORDER_CONTROL_COMMAND_CHANNEL,
    { sessionId: "one", command: "stop" },
  ]);
  expect(input.abandon).toHaveBeenCalledWith("one");
});

test("a recording that ends while its user is in another workspace opens no empty list there", async () => {
  const { manager, main } = await setUp();
  await manager.open(opening);
  const workspaces = [{ id: "other" }, { id: "workspace" }];
  // The user still belongs to the recording's workspace, so it goes on, but `currentWorkspaceId`
  // differs from it.
  const elsewhere = { authenticated: true, currentWorkspaceId: "other", workspaces };
  await manager.reconcile(elsewhere as DesktopAuthState);
  await manager.update({ sessionId: "one", phase: "completed", elapsedMs: 1 });
  expect(main.sent.map(([channel]) => channel)).not.toContain(DESKTOP_SHELL_COMMAND_CHANNEL);
});

test("the window comes back where it was left, as long as all of it is seen there", async () => {
  const { manager, opened, positionFile } = await setUp();
  await mkdir(path.dirname(positionFile), { recursive: true });
  // A damaged file must not keep the window from opening.
  await writeFile(positionFile, "{");
  await manager.open(opening);
  opened[0]!.emit("bounds", { x: 40, y: 50, width: 356, height: 64 });
  // Waits for the queued write, so the file can be read right after.
  await manager.dispose();
  expect(await readFile(positionFile, "utf8")).toBe('{"x":40,"y":50}\n');

  const [left, right] = [0, 1000].map((x) => ({ x, y: 0, width: 1000, height: 800 }));
  const near = { x: 1500, y: 400 };
  const size = { width: 356, height: 64 };
  // 40 + 356 = 396 fits into the left display, so the place is kept although the user works on the
  // right one.
  expect(visibleBounds([left!, right!], { x: 40, y: 50 }, near)).toEqual({ x: 40, y: 50, ...size });
  // 700 + 356 = 1056 crosses the border at 1000. The right display's corner is used: 2000 - 356 -
  // 16 = 1628.
  expect(visibleBounds([left!, right!], { x: 700, y: 50 }, near)).toEqual({ x: 1628, y: 16, ...size });
});
