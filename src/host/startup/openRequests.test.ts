/*
 * Checks how links, Markdown files and bare restarts reach the application, from its first start
 * and from later ones. `start` builds a host on a fake shell with a given command line, `open`
 * gives it a window, and `again` plays a second launch. What the window runtime is asked to do
 * gathers in `shown`.
 */
import path from "node:path";
import { expect, test } from "vitest";
import { DEVELOPMENT_DESKTOP_IDENTITY } from "../../main/shell/applicationIdentity.ts";
import { fakeShell, fakeWindow } from "../testing/fakeShell.ts";
import { desktopRuntime } from "../window/desktopWindow.ts";
import { externalMarkdown } from "../personalWiki/externalMarkdown.ts";
import { DesktopHost } from "../lifecycle/host.ts";
import { acceptOpenRequests } from "./openRequests.ts";

/**
 * The number is padded to twelve digits, so the last 36 characters of a link are its whole id.
 */
const link = (id: number) => `corvane-dev://work/00000000-0000-4000-8000-${String(id).padStart(12, "0")}`;
const notes = path.resolve("/notes.md");

function start(commandLine: readonly string[] = []) {
  const shell = fakeShell({ commandLine });
  const host = new DesktopHost({
    shell,
    identity: DEVELOPMENT_DESKTOP_IDENTITY,
    environment: {},
    platform: "darwin",
  });
  acceptOpenRequests(host);
  const shown: string[] = [];
  const runtime = (name: string) => () => Promise.resolve(void shown.push(name));
  const window = fakeWindow();
  const open = () => {
    host.mainWindow = window;
    host.provide(desktopRuntime, {
      showWindow: runtime("show"),
      reopenWindow: runtime("reopen"),
      activateWindow: () => Promise.resolve(true),
      savePlace: () => Promise.resolve(),
    });
  };
  return {
    host,
    shell,
    window,
    shown,
    open,
    again: (...line: string[]) => shell.application.emit("second-instance", line),
  };
}

test("what the first start was given waits for the window and for what opens it", async () => {
  // Just the first link of a command line is taken, so `link(2)` never reaches the inbox and the
  // second `consume` gives null.
  const { host } = start(["corvane", link(1), notes, link(2)]);
  expect(host.services.deepLinks?.consume()).toMatchObject({ id: link(1).slice(-36) });
  expect(host.services.deepLinks?.consume()).toBeNull();
  const opened: string[] = [];
  await host.use(externalMarkdown).openWith((file) => Promise.resolve(void opened.push(file)));
  expect(opened).toEqual([notes]);
});

test("a later start shows what it names, and the home page only when it names nothing", () => {
  const { again, host, open, shown, window } = start();
  open();
  again("corvane", link(1));
  // The same link is refused while it is still pending, so the page hears of it once.
  again("corvane", link(1));
  expect(window.focused).toBe(true);
  expect(window.sent).toEqual([["deepLinks:available", undefined]]);
  // A refused link still counts as naming something, so it does not bring up the home page;
  // neither does the file after it.
  again("corvane", "corvane-dev://nonsense");
  again("corvane", notes);
  again("corvane", "corvane-dev://open");
  expect(shown).toEqual(["show"]);
  again("corvane");
  expect(shown).toEqual(["show", "reopen"]);
  // Once a quit is requested, a bare restart no longer reopens the window.
  host.quitRequested = true;
  again("corvane");
  expect(shown).toHaveLength(2);
});
