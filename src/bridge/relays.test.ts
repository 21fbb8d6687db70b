/*
 * Tests the observer of file dialogs with hand-made DOM events, and the time zone relay with a
 * faked clock. The dialog tests collect each report as a pair of source and outcome, so that their
 * order is checked too.
 */
import { pickFiles } from "@corvane/product-ui/attachments/pickFiles.ts";
import { expect, test, vi } from "vitest";
import { observeSkillFileSelection, relayTimeZone } from "./relays.ts";

test("one skill-hub dialog is open at a time, and others are never observed", () => {
  document.body.innerHTML = `<div data-file-selection-source="skill-hub"><input type="file" id="file">
    <input type="file" id="folder" webkitdirectory></div><input type="file" id="other">`;
  const reports: string[] = [];
  const stop = observeSkillFileSelection(document, ({ source, outcome }) => {
    reports.push(`${source} ${outcome}`);
  });
  const input = (id: string) => document.getElementById(id) as HTMLInputElement;
  const send = (id: string, type: string) => input(id).dispatchEvent(new Event(type, { bubbles: true }));
  // The second click on "file" finds its phase open and adds nothing, "other" lies outside the
  // skill hub, and "folder" cancels the phase of "file" before it starts its own.
  for (const id of ["file", "file", "other", "folder"]) send(id, "click");
  send("folder", "change");
  stop();
  // The listeners are gone by now, so this click must add no fifth report.
  send("file", "click");
  expect(reports).toEqual([
    "skill-file started",
    "skill-file canceled",
    "skill-folder started",
    "skill-folder completed",
  ]);
});

test("the pages' file chooser is observed when it is the skill hub's", async () => {
  const reports: string[] = [];
  const stop = observeSkillFileSelection(document, ({ source, outcome }) => {
    reports.push(`${source} ${outcome}`);
  });
  // The first pass must leave no trace: both reports below come from the second.
  for (const source of ["", "skill-hub"]) {
    const picked = pickFiles({ source });
    document.querySelector("body > input:last-child")?.dispatchEvent(new Event("cancel", { bubbles: true }));
    expect(await picked).toBe(null);
  }
  stop();
  expect(reports).toEqual(["skill-file started", "skill-file canceled"]);
});

test("the host hears of another time zone before the next request, and of each one once", () => {
  vi.useFakeTimers({ now: 0, toFake: ["Date", "setInterval"] });
  const zone = vi.fn<() => string>();
  vi.stubGlobal("Temporal", { Now: { timeZoneId: zone } });
  const sent: unknown[] = [];
  zone.mockReturnValue("Asia/Shanghai");
  // Tells Shanghai at once; the checks at 60 and 120 seconds then find it unchanged.
  const tell = relayTimeZone({ send: (_, timeZone) => sent.push(timeZone) });
  vi.advanceTimersByTime(120_000);
  zone.mockReturnValue("Europe/Berlin");
  // Moves the clock without firing the interval, so that only the direct call can report Berlin.
  vi.setSystemTime(130_000);
  tell();
  expect(sent).toEqual(["Asia/Shanghai", "Europe/Berlin"]);
  // Two more interval checks find Berlin already told.
  vi.advanceTimersByTime(120_000);
  expect(sent).toHaveLength(2);
  vi.unstubAllGlobals();
  vi.useRealTimers();
});
