/*
 * Runs the preload step while signed in, signed out and quitting, and checks which loads have run.
 * The step itself must return before the first of them.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, test } from "vitest";
import { desktopAuth } from "../identity/authRuntime.ts";
import { DesktopHost } from "../lifecycle/host.ts";
import { preload } from "./preload.ts";

test.each([
  { when: "signed in", signedIn: true, quits: false, expected: ["first", "second"] },
  { when: "signed out", signedIn: false, quits: false, expected: [] },
  { when: "quitting meanwhile", signedIn: true, quits: true, expected: ["first"] },
])("$when, start-up preloads $expected and waits for none of it", async ({ signedIn, quits, expected }) => {
  const host = new DesktopHost({} as never);
  const localSessionIdentity = () =>
    signedIn ? Promise.resolve({}) : Promise.reject(new Error("SIGNED_OUT"));
  host.provide(desktopAuth, { service: { localSessionIdentity } } as never);
  const loaded: string[] = [];
  host.preloads.push(
    () => {
      loaded.push("first");
      // Set within the first load, so the check before the second one already sees it.
      host.quitRequested = quits;
    },
    () => {
      loaded.push("second");
      // This failure has to be swallowed by the step, as an unhandled rejection would fail the
      // test run.
      throw new Error("LOAD_FAILED");
    },
  );

  await preload.run(host);
  expect(loaded).toEqual([]);
  // Each load waits for a turn of its own, so two loads get three turns, one to spare.
  for (let turn = 0; turn <= host.preloads.length; turn += 1) await nextTurn();
  expect(loaded).toEqual(expected);
});
