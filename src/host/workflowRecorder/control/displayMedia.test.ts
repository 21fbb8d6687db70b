/*
 * Installs the display media handler on a fake shell and calls it as the web view would. `setUp`
 * catches the handler that gets registered and returns it as `ask`, with the message box as a mock
 * whose answer is the index of the button pressed.
 */
import { expect, test, vi } from "vitest";
import type { DisplayMediaRequest, DisplaySource } from "../../../../platform/desktop-shell/index.ts";
import { fakeWindow } from "../../testing/fakeShell.ts";
import { installWorkflowRecorderDisplayMediaHandler } from "./displayMedia.ts";

function setUp(sources: readonly DisplaySource[]) {
  const main = fakeWindow();
  // Answers 0 unless told otherwise, which picks the first source.
  const message = vi.fn(async (_box: { readonly buttons: readonly string[] }) => 0);
  let choose: ((request: DisplayMediaRequest) => Promise<DisplaySource | undefined>) | undefined;
  installWorkflowRecorderDisplayMediaHandler({
    displayMedia: { sources: async () => sources, handle: (handler) => void (choose = handler) },
    dialogs: { message: message as never },
    locale: () => "en-US",
    mainWindow: () => main,
  });
  // The defaults pass every check of the handler, so a test overrides just the field that should
  // fail.
  const ask = (request: Partial<DisplayMediaRequest> = {}) =>
    choose!({ page: main.page, userGesture: true, video: true, ...request });
  return { ask, message };
}

test("the user chooses among screens, then windows, each under a name of its own", async () => {
  const { ask, message } = setUp([
    { id: "window:1", name: "R&D\nplan" },
    { id: "window:2", name: "\u0007" },
    { id: "window:3", name: "R&D plan" },
    { id: "screen:1", name: "Screen" },
  ]);
  // Button 2 is the first of two names that end up as the same label, hence the loose match below.
  message.mockResolvedValueOnce(2);
  expect(await ask()).toMatchObject({ name: expect.stringMatching(/^R&D/) });
  expect(message.mock.calls[0]?.[0]).toMatchObject({
    buttons: ["Screen", "window:2", "R&&D plan", "R&&D plan (2)", "Cancel"],
    cancelButton: 4,
    detail: "Everything that it shows will be recorded.",
  });
  // Four sources take the indexes 0 to 3, so 4 is Cancel.
  message.mockResolvedValueOnce(4);
  expect(await ask()).toBeUndefined();
});

test("of very many sources, only the first are offered", async () => {
  const { ask, message } = setUp(Array.from({ length: 30 }, (_, at) => ({ id: `window:${at}`, name: "W" })));
  await ask();
  // 24 sources and Cancel.
  expect(message.mock.calls[0]?.[0].buttons).toHaveLength(25);
  expect(message.mock.calls[0]?.[0]).toMatchObject({ detail: expect.stringContaining("the first 24") });
});

test("only the main window's own page may ask, after a click, and once at a time", async () => {
  const { ask, message } = setUp([{ id: "screen:1", name: "Screen" }]);
  for (const request of [
    { page: undefined },
    { page: fakeWindow().page },
    { userGesture: false },
    { video: false },
  ])
    expect(await ask(request)).toBeUndefined();
  expect(message).not.toHaveBeenCalled();

  const picked = Promise.withResolvers<number>();
  message.mockReturnValueOnce(picked.promise);
  const first = ask();
  // Refused while the first box is still unanswered.
  expect(await ask()).toBeUndefined();
  picked.resolve(0);
  expect(await first).toMatchObject({ id: "screen:1" });

  message.mockRejectedValueOnce(new Error("No display"));
  expect(await ask()).toBeUndefined();
  // The failed box has not left the handler busy.
  expect(await ask()).toMatchObject({ id: "screen:1" });
});
