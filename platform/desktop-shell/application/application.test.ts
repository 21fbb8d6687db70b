/*
 * Tests how an application process ends, using real processes because signals, exit codes and
 * leftover browsers can't be seen from within. The first test runs one small program through
 * several scenarios and is driven by its output: "loaded" sets off the first act, a "before-quit"
 * the next, and the other lines are collected as the order of events. The second test starts two
 * processes on one data folder, the later one while the earlier is still putting off its quit.
 */
import { spawn, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createInterface } from "node:readline";
import { test } from "vitest";
import { processesWith } from "../testing/processes.ts";

const shellFolder = path.dirname(import.meta.dirname);

/** Opens a window, logs its events, and quits with its last window. */
const program = `
const { openDesktopShell } = await import(${JSON.stringify(new URL("../index.ts", import.meta.url))});
const [, folder, scenario] = process.argv;
const { application, createWindow } = openDesktopShell({ name: "Test", folder: ${JSON.stringify(path.resolve(shellFolder, "../.."))} });
application.setUserDataPath(folder + "/data");
await application.requestSingleInstanceLock();
const logEvents = (events, ...names) => {
  for (const name of names) events.on(name, () => console.log(name));
};
logEvents(application, "before-quit", "will-quit", "window-all-closed", "child-process-gone");
application.on("window-all-closed", () => application.quit());
const file = folder + "/page.html";
const window = await createWindow({ page: file, bridge: folder + "/bridge.js", title: "Test", width: 600, height: 400 });
logEvents(window, "closed");
if (scenario === "postpones") application.once("before-quit", (event) => event.preventDefault());
logEvents(window.page, "loaded");`;

/** What a scenario does to its application, or to the browser of the application's folder. */
type Act = (application: ChildProcess, folder: string) => void;

const signal =
  (name: NodeJS.Signals): Act =>
  (application) =>
    application.kill(name);
/**
 * The application's data folder lies inside the test's folder, so this prefix finds its browser
 * and not that of a scenario running at the same time.
 */
const killBrowser: Act = (_, folder) => {
  // Chromium marks its helper processes with --type=, so the command without it is the browser
  // itself.
  const isMain = ({ command }: { command: string }) => !command.includes("--type=");
  process.kill(processesWith(`--user-data-dir=${folder}`).find(isMain)?.pid ?? 0, "SIGKILL");
};

// Each row holds the title, the scenario's name, the acts, the expected events and the exit code.
// A requested quit shows no "window-all-closed", because the application is already ending when it
// closes its windows. The second SIGINT exits at once with 130, which is 128 plus the signal's
// number 2, so no further event follows.
test.concurrent.for([
  [
    "postpones its end once",
    "postpones",
    [signal("SIGTERM"), signal("SIGHUP")],
    ["before-quit", "before-quit", "will-quit", "closed"],
    0,
  ],
  ["is interrupted twice", "postpones", [signal("SIGINT"), signal("SIGINT")], ["before-quit"], 130],
  [
    "loses its browser",
    "",
    [killBrowser],
    ["child-process-gone", "closed", "window-all-closed", "before-quit", "will-quit"],
    0,
  ],
] as const)("an application that %s leaves no process behind", async (scenario, context) => {
  const [, name, acts, events, code] = scenario;
  const folder = mkdtempSync(path.join(tmpdir(), "application-"));
  writeFileSync(path.join(folder, "page.html"), "<!doctype html><title>Test</title>");
  writeFileSync(path.join(folder, "bridge.js"), "");
  // With -e there is no script path in process.argv, so the folder is at index 1 and the scenario
  // at index 2.
  const application = spawn(process.execPath, ["--input-type=module", "-e", program, folder, name], {
    stdio: ["ignore", "pipe", "inherit"],
    env: { ...process.env, CORVANE_HEADLESS: "1" },
  });
  context.onTestFinished(() => {
    application.kill("SIGKILL");
    rmSync(folder, { recursive: true, force: true });
  });
  // Listened for before the output is read, because the exit may come before the loop below has
  // ended and would then be missed.
  const exit = once(application, "exit");
  const happened: string[] = [];
  // The rest pattern makes a new array, so shifting acts off it leaves the shared table as it is.
  const [act, ...later] = acts;
  for await (const line of createInterface(application.stdout)) {
    if (line === "loaded") act?.(application, folder);
    else happened.push(line);
    if (line === "before-quit") later.shift()?.(application, folder);
  }
  context.expect(happened).toEqual(events);
  context.expect((await exit)[0]).toBe(code);
  // Polled, since browser processes may outlive the application by a moment.
  await context.expect.poll(() => processesWith(folder)).toEqual([]);
});

test("a start during a postponed quit waits, and becomes the application", async (context) => {
  const folder = mkdtempSync(path.join(tmpdir(), "application-"));
  context.onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const quitsSlowly = `
    const { openDesktopShell } = await import(${JSON.stringify(new URL("../index.ts", import.meta.url))});
    const { application } = openDesktopShell({ name: "Test", folder: ${JSON.stringify(path.resolve(shellFolder, "../.."))} });
    application.setUserDataPath(process.argv[1]);
    // The drain ends once another start has been answered.
    const { subscribe } = await import("node:diagnostics_channel");
    subscribe("http.server.response.finish", () => application.quit());
    const isFirst = await application.requestSingleInstanceLock();
    application.once("before-quit", (event) => event.preventDefault());
    application.quit();
    process.stdin.resume();
    console.log(isFirst);`;
  // Resolves with the first line printed, which comes after the quit was requested and put off.
  // The process itself goes on running.
  async function start(): Promise<unknown> {
    const child = spawn(process.execPath, ["--input-type=module", "-e", quitsSlowly, folder]);
    context.onTestFinished(() => void child.kill("SIGKILL"));
    return (await once(createInterface(child.stdout), "line"))[0];
  }
  // The second start begins once the first has answered. It is told that the holder is quitting
  // and keeps trying; that response makes the first quit for good and release the lock, so both
  // print "true".
  context.expect([await start(), await start()]).toEqual(["true", "true"]);
});
