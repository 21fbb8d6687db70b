/*
 * Checks with a fake media query that the task list closes on narrowing and reopens only if
 * narrowing had closed it.
 */
import { createTranslator } from "@corvane/localization";
import { expect, test, vi } from "vitest";
import { followWindowWidth, Screen } from "./screen.ts";

test("the task list gives way to the conversation where both have no room", ({ onTestFinished }) => {
  const narrow = Object.assign(new EventTarget(), { matches: false });
  // The `Screen` constructor reads `matchMedia` for its initial `sidebarOpen`, so the stub has to
  // come first.
  vi.stubGlobal("matchMedia", () => narrow);
  onTestFinished(() => void vi.unstubAllGlobals());
  const actions = {} as Screen["actions"];
  const screen = new Screen({
    props: { actions, projectMemoryScope: crypto.randomUUID(), modelOptions: [] },
    t: createTranslator("en-US"),
    confirm: async () => true,
  });
  onTestFinished(followWindowWidth(screen));
  const resize = (matches: boolean) => {
    // Set before the event, because the listener reads `matches` from this object, not from the
    // event.
    narrow.matches = matches;
    narrow.dispatchEvent(new Event("change"));
    return screen.state.sidebarOpen;
  };
  expect([resize(true), resize(false)]).toEqual([false, true]);
  // One that its user had closed stays so.
  screen.store.set({ sidebarOpen: false });
  expect([resize(true), resize(false)]).toEqual([false, false]);
});
