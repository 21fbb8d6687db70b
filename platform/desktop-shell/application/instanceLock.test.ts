/*
 * Tests the instance lock between real processes, since the lock belongs to a process and must end
 * with it. Each child prints "first" when it gets the lock and after that the name of every start
 * handed over to it; a child that hands over prints nothing and ends. The tests read these lines
 * one at a time.
 */
import { spawn, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createInterface } from "node:readline";
import { afterEach, beforeEach, expect, test } from "vitest";

/** Takes the lock and stays, or hands its name over and ends. */
const program = `
const { InstanceLock } = await import(${JSON.stringify(new URL("instanceLock.ts", import.meta.url))});
const [, folder, name] = process.argv;
const lock = new InstanceLock(folder, ([other]) => {
  console.log(other);
  return true;
});
if (await lock.acquire([name])) {
  console.log("first");
  setInterval(() => undefined, 1000);
}`;

let folder: string;
let started: ChildProcess[];
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), "instance-"));
  started = [];
});
// The children are killed first, so none of them still uses the folder when it is removed.
afterEach(() => {
  for (const child of started) child.kill("SIGKILL");
  rmSync(folder, { recursive: true, force: true });
});

/** Yields the process's output line by line until it exits. */
function start(name: string) {
  const child = spawn(process.execPath, ["--input-type=module", "-e", program, folder, name], {
    stdio: ["ignore", "pipe", "inherit"],
    // Instances must connect to each other directly, even when a proxy is configured.
    env: { ...process.env, NODE_USE_ENV_PROXY: "1", HTTP_PROXY: "http://127.0.0.1:9", NO_PROXY: "" },
  });
  started.push(child);
  // One iterator per child, so each next() goes on where the last one stopped.
  return { child, lines: createInterface(child.stdout)[Symbol.asyncIterator]() };
}

test("of several simultaneous starts one becomes the application and is notified of all the others", async () => {
  const instances = ["a", "b", "c", "d", "e"].map((name) => ({ name, ...start(name) }));
  // The losers end without output, which yields undefined. They must not settle the race, hence
  // the promise that never resolves.
  const first = await Promise.race(
    instances.map(async (instance) => ((await instance.lines.next()).value === "first" ? instance : never())),
  );
  // Starts with the winner's own name; four more lines must bring the other four, and a repeated
  // name would leave the set too small.
  const received = new Set([first.name]);
  for (let count = 0; count < 4; count += 1) received.add((await first.lines.next()).value ?? "");
  expect(received).toEqual(new Set(["a", "b", "c", "d", "e"]));
});

const never = () => new Promise<never>(() => undefined);

test("an application that was killed gives way to the next", async () => {
  const killed = start("killed");
  expect((await killed.lines.next()).value).toBe("first");
  killed.child.kill("SIGKILL");
  // The system frees the lock when the process is gone, not when the signal is sent.
  await once(killed.child, "exit");
  expect((await start("next").lines.next()).value).toBe("first");
});

// The text is no SQLite database, so the first attempt empties the file and a later one gets the
// lock.
test("a damaged lock keeps no start away", async () => {
  writeFileSync(path.join(folder, "instance.lock"), "damage");
  expect((await start("first").lines.next()).value).toBe("first");
});
