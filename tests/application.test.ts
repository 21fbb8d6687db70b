/*
 * Starts the application as real processes and checks how it opens, meets a second start and ends.
 * Each test puts its instance into a shared variable, from which the hook disposes of it even when
 * an expectation has failed. After an end, `leftovers` is polled until it is empty, because helper
 * processes may outlive the main one for a moment.
 */
import { execFile, type ChildProcess } from "node:child_process";
import { once } from "node:events";
import path from "node:path";
import { promisify } from "node:util";
import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { createInstance, killProcesses, type Instance } from "./support/application.ts";

/** What a window without a login shows. */
const signIn = (page: Page) => page.getByRole("heading", { name: "登录 Corvane" });

const WORK = "0b5a7d1c-9d0e-4a11-8b22-0123456789ab";

let instance: Instance;

afterEach(() => instance.dispose());

/**
 * Gives null for a process that a signal has ended, so an expected 0 also rules out a death by
 * signal.
 */
async function ended(child: ChildProcess): Promise<number | null> {
  // It may have ended before anyone asks.
  if (child.exitCode === null && child.signalCode === null) await once(child, "exit");
  return child.exitCode;
}

test("the window opens, answers, takes a later start's link, and closing it ends everything", async () => {
  instance = createInstance();
  const application = instance.start();
  const page = await instance.window();
  await signIn(page).waitFor();
  const information = await page.evaluate("corvaneDesktop.app.info()");
  expect(information).toMatchObject({ os: "linux", systemLocale: "zh-CN" });
  // The page knows the scheme before there is a service that answers it.
  const status = page.evaluate(() => fetch("cvn-file://content/none").then((answer) => answer.status));
  // A 404 is an answer: had nothing handled the scheme, the fetch would have been rejected
  // instead.
  expect(await status).toBe(404);

  // Taken here before the page's own listener can: it drains what the push tells of.
  const second = instance.start(`corvane-dev://work/${WORK}`);
  // The second process ends with 0 after its start, while the first must still be running.
  expect(await ended(second)).toBe(0);
  await expect.poll(() => application.exitCode).toBe(null);

  await page.close();
  expect(await ended(application)).toBe(0);
  await expect.poll(() => instance.leftovers()).toEqual([]);

  // The same instance starts once more, and this time is told to end by a signal. The exit code 0
  // shows that it shut itself down and wasn't simply cut off by SIGTERM.
  const next = instance.start();
  await signIn(await instance.window()).waitFor();
  next.kill("SIGTERM");
  expect(await ended(next)).toBe(0);
  await expect.poll(() => instance.leftovers()).toEqual([]);
});

test("a start beside a frozen application, or without a usable data folder, fails and says why", async () => {
  instance = createInstance({ LANGUAGE: "en_US" });
  const frozen = instance.start();
  await instance.window();
  // SIGSTOP halts the process without ending it, so it still exists but can't answer the next
  // start.
  frozen.kill("SIGSTOP");
  // `execFile` is used because its promise rejects with the exit code and the collected stderr.
  // The first of `spawnargs` is the program itself, hence the slice.
  const start = (change?: NodeJS.ProcessEnv) =>
    promisify(execFile)(process.execPath, frozen.spawnargs.slice(1), {
      env: { ...instance.environment, ...change },
    });
  await expect(start()).rejects.toMatchObject({
    code: 1,
    stderr: expect.stringContaining("isn't responding"),
  });
  // The pattern ends at the end of the output, so anything printed after the message's line, such
  // as a stack trace, fails the test.
  await expect(
    start({ CORVANE_DEV_INSTANCE_ROOT: path.join(instance.folder, "browser.sh") }),
  ).rejects.toMatchObject({
    code: 1,
    stderr: expect.stringMatching(/can't be written[^\n]*\n$/),
  });
});

test.each(["the browser", "the application"])("killing %s leaves no process and no lock", async (victim) => {
  instance = createInstance();
  const application = instance.start();
  await signIn(await instance.window()).waitFor();
  // Read before the kill, while the processes still exist: those other than the started one are
  // taken as the browser's.
  const browser = instance.leftovers().filter((id) => id !== application.pid);
  killProcesses(victim === "the browser" ? browser : [application.pid as number]);
  await ended(application);
  await expect.poll(() => instance.leftovers()).toEqual([]);

  // A lock left behind would keep this start from reaching its window.
  instance.start();
  await signIn(await instance.window()).waitFor();
});
