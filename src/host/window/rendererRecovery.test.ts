/*
 * Plays failures of a window's page and checks which question the user sees, what is noted on disk
 * and when the page reloads. Questions are collected in a list instead of being shown, and a test
 * answers them by button index. Timers are faked so that the delay before a hang counts can be
 * stepped through exactly, while file access stays real in a fresh folder per test. Because of
 * that mix, tests wait for a question to appear before they read the note.
 */
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { createTranslator } from "@corvane/localization";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { MessageBox } from "../../../platform/desktop-shell/index.ts";
import { fakeShell, fakeWindow } from "../testing/fakeShell.ts";
import { installRendererRecovery } from "./rendererRecovery.ts";

const UNRESPONSIVE = "页面没有响应";
const CRASHED = "页面意外停止";

let userData: string;
beforeEach(async () => {
  userData = await mkdtemp(path.join(tmpdir(), "corvane-recovery-"));
  // Only these two are faked: settle needs a real setImmediate.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
});
afterEach(async () => {
  vi.useRealTimers();
  await rm(userData, { recursive: true });
});

/** A window whose questions the test answers by button; an aborted question answers itself. */
function install() {
  const window = fakeWindow();
  const reload = vi.fn();
  Object.assign(window.page, { reload });
  const questions: { message: string; answer: (button: number) => void }[] = [];
  // Stands in for the message box. An answered question stays in the list, so later ones have
  // higher indexes; an aborted one is removed.
  const message = ({ cancelButton, message: text, signal }: MessageBox) =>
    new Promise<number>((resolve) => {
      const question = { message: text, answer: resolve };
      questions.push(question);
      signal?.addEventListener("abort", () => {
        questions.splice(questions.indexOf(question), 1);
        // An aborted box still has to resolve, or the code waiting for the answer would never
        // finish.
        resolve(cancelButton);
      });
    });
  const { application } = fakeShell({ userData });
  Object.assign(application, { packaged: true });
  const dialogs = {
    message,
    fatalError: async () => undefined,
    open: async () => [],
    save: async () => undefined,
  };
  // The route contains a token, so that the crash test can check that it is masked in the note.
  installRendererRecovery(
    { application, dialogs },
    window,
    createTranslator("zh-CN"),
    () => "/work?token=hush",
  );
  const open = () => questions.map((question) => question.message);
  // Compares the whole list, so an extra question fails too; without arguments it waits until none
  // is left.
  const asks = (...messages: string[]) => vi.waitFor(() => expect(open()).toEqual(messages));
  return { asks, open, questions, reload, window };
}

const breadcrumb = () => readFile(path.join(userData, "recovery", "renderer.json"), "utf8");
/**
 * Gives pending work a turn before a check that nothing has happened, where there is no result to
 * wait for.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve));

test("a crash is noted, and the page reloads when the user wants it", async () => {
  const { asks, questions, reload, window } = install();
  window.page.emit("process-gone", { reason: "oom", exitCode: 5 });
  await asks(CRASHED);
  // The note is complete by the time the question is open, so it can be read without further
  // waiting.
  expect(JSON.parse(await breadcrumb())).toMatchObject({
    kind: "crashed",
    detail: "oom",
    route: "/work?token=[已脱敏]",
  });
  // Button 1 declines; button 0, used below, reloads.
  questions[0]?.answer(1);
  await settle();
  expect(reload).not.toHaveBeenCalled();

  window.page.emit("process-gone", { reason: "crashed", exitCode: 5 });
  // The first question is answered but still listed, so the second is found at index 1.
  await vi.waitFor(() => expect(questions).toHaveLength(2));
  questions[1]?.answer(0);
  await vi.waitFor(() => expect(reload).toHaveBeenCalledOnce());
});

test("a hang prompts the user after a delay, until it ends or the page crashes", async () => {
  const { asks, open, window } = install();
  window.emit("unresponsive");
  // The window recovers one millisecond before the delay of 1500 is over. The last millisecond
  // then passes without a question, which shows that the pending timer was dropped.
  vi.advanceTimersByTime(1499);
  window.emit("responsive");
  vi.advanceTimersByTime(1);
  await settle();
  expect(open()).toEqual([]);

  window.emit("unresponsive");
  vi.advanceTimersByTime(1500);
  await asks(UNRESPONSIVE);
  window.emit("responsive");
  await asks();
  // When a hang ends by itself, its note is deleted along with the question.
  await vi.waitFor(() => expect(breadcrumb()).rejects.toThrow("ENOENT"));

  window.emit("unresponsive");
  vi.advanceTimersByTime(1500);
  await asks(UNRESPONSIVE);
  // The crash closes the question about the hang and asks its own, so a single question remains.
  window.page.emit("process-gone", { reason: "crashed", exitCode: 5 });
  await asks(CRASHED);
  // A hang reported while the crash question is open adds nothing, even after the full delay.
  window.emit("unresponsive");
  vi.advanceTimersByTime(1500);
  await settle();
  expect(open()).toEqual([CRASHED]);
  // Destroying the window withdraws the open question.
  window.destroy();
  await asks();
});

test("a page reloaded by other means no longer prompts", async () => {
  const { asks, window } = install();
  window.page.emit("process-gone", { reason: "crashed", exitCode: 5 });
  await asks(CRASHED);
  // A finished load answers the question by itself, whoever started the reload.
  window.page.emit("loaded");
  await asks();

  window.page.emit("bridge-failed", "bridge.js", new Error("broken"));
  // After a failed bridge script the page can still finish loading, but it remains broken, so this
  // load must not withdraw the question.
  window.page.emit("loaded");
  await asks(CRASHED);
});

test("only a failed main page prompts; a failed preview is reported to the page", async () => {
  const { asks, open, window } = install();
  const failure = { code: -102, description: "ERR_CONNECTION_REFUSED", url: "https://pdf.example.com/" };
  const main = { ...failure, mainFrame: true, outermostFrameUrl: undefined };
  const outermostFrameUrl = "https://office.example.com/";
  // This code does not count as a failure, although it concerns the main frame; the same event
  // with code -102 prompts below.
  window.page.emit("load-failed", { ...main, code: -3 });
  // A process that ended with the reason "killed" does not prompt, unlike "oom" and "crashed"
  // above.
  window.page.emit("process-gone", { reason: "killed", exitCode: 0 });
  window.page.emit("load-failed", { ...failure, mainFrame: false, outermostFrameUrl });
  await settle();
  expect(open()).toEqual([]);
  // The report names the outermost frame's address and not that of the inner frame that failed,
  // since the former is the preview the page has opened.
  expect(window.sent).toEqual([["preview:frame-failure", { url: outermostFrameUrl }]]);

  window.page.emit("load-failed", main);
  await asks(CRASHED);
  // A load failure is noted as "preload" although it asks the same question as a crash; the detail
  // joins the code and the description.
  expect(JSON.parse(await breadcrumb())).toMatchObject({
    kind: "preload",
    detail: "load:-102:ERR_CONNECTION_REFUSED",
  });
});
