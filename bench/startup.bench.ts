/**
 * From process start to a responsive page and to the signed-in window, against the browser alone opening an
 * empty window.
 */
import { setTimeout as delay } from "node:timers/promises";
import { createInstance, type Instance } from "../tests/support/application.ts";
import { startSignedInApplication } from "../tests/support/signedInApplication.ts";
import { median, report } from "./report.ts";
import { openEmptyWindow } from "./support/emptyWindow.ts";

const ROUNDS = 7;
const UNDISTURBED_MS = 3000;
const TIMEOUT_MS = 30_000;

async function emptyWindow(): Promise<number> {
  await using window = await openEmptyWindow();
  return window.loadedAfterMs;
}

async function markTime(instance: Instance, mark: string): Promise<number> {
  // The page measures the time itself: inspecting the browser while it starts slows it down.
  await delay(UNDISTURBED_MS);
  const page = await instance.window();
  return page.evaluate(async (name) => {
    const entry = () => performance.getEntriesByName(name)[0];
    while (!entry()) await new Promise((resolve) => setTimeout(resolve, 5));
    return performance.timeOrigin + (entry()?.startTime ?? 0);
  }, mark);
}

/** The application, until its page has received the host's response to its first request. */
async function application(): Promise<number> {
  const instance = createInstance();
  const tooLate = Promise.withResolvers<never>();
  const timer = setTimeout(() => {
    tooLate.reject(new Error("The page gets no answer. Has something built dist/ anew meanwhile?"));
  }, TIMEOUT_MS);
  const start = performance.timeOrigin + performance.now();
  instance.start();
  try {
    return (await Promise.race([markTime(instance, "corvane:host-answered"), tooLate.promise])) - start;
  } finally {
    clearTimeout(timer);
    await instance.dispose();
  }
}

/** A later start of somebody who is signed in, until the workspace shows its tabs. */
async function signedInWindow(): Promise<number> {
  await using app = await startSignedInApplication();
  await app.quit();
  const start = performance.timeOrigin + performance.now();
  app.instance.start();
  return (await markTime(app.instance, "corvane:workspace-shown")) - start;
}

const signedIn: number[] = [];
const alone: number[] = [];
const whole: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  alone.push(await emptyWindow());
  whole.push(await application());
  signedIn.push(await signedInWindow());
}
report("process start to a page that answers", median(whole), "ms", 1.5 * median(alone));
report("process start to the signed-in main window", median(signedIn), "ms", 2 * median(alone));
