/*
 * Drives `FileBrowser` through DOM events with the host replaced by a stub: `shellRequest` records
 * what the dialog asks for, and `respond` answers a request by its id. The recorded requests show
 * what the dialog did.
 */
import { expect, test, vi } from "vitest";
import type { FileContent } from "../../os/dialogs/contract.ts";
import { FileBrowser } from "./fileBrowser.ts";
import { respond } from "./host.ts";

test("a folder cannot be chosen before it has been read", async () => {
  const requests: { id: number; name: string; values: unknown[] }[] = [];
  vi.stubGlobal("shellRequest", (request: string) => requests.push(JSON.parse(request)));
  const content = {
    locale: "en-US",
    select: "directory",
    folder: "/work",
    filters: [],
    places: [],
    texts: {},
  };
  const browser = new FileBrowser(content as unknown as FileContent);
  const button = browser.root.querySelector<HTMLButtonElement>("[type=submit]")!;
  const submit = () => browser.root.dispatchEvent(new Event("submit"));
  // Not awaited, since reading the folder cannot finish before the response below.
  void browser.start();
  submit();
  expect(button.disabled).toBe(true);

  respond(requests[0]!.id, { path: "/work/", trail: [] });
  await vi.waitUntil(() => !button.disabled);
  submit();
  // Exactly one "finish" may be recorded: the submit before the response must have had no effect.
  expect(requests.filter(({ name }) => name === "finish")).toMatchObject([{ values: [["/work/"]] }]);
});

test("the keys of an input method neither open a half-typed path nor close the dialog", () => {
  const requests: string[] = [];
  vi.stubGlobal("shellRequest", (request: string) => requests.push(JSON.parse(request).name));
  const content = { locale: "zh-CN", select: "files", folder: "/work", filters: [], places: [], texts: {} };
  const { root } = new FileBrowser(content as unknown as FileContent);
  const press = (key: string, isComposing: boolean, target: Element = root) =>
    target.dispatchEvent(new KeyboardEvent("keydown", { key, isComposing, bubbles: true, cancelable: true }));
  // A double click on the trail puts a path input in its place, which the next line looks up.
  root.querySelector(".trail")!.dispatchEvent(new MouseEvent("dblclick"));
  const path = root.querySelector(".trail input")!;
  for (const key of ["Enter", "Escape"]) {
    // During composition, Enter and Escape belong to the input method, whether the path input or
    // the dialog itself gets them.
    press(key, true, path);
    press(key, true);
  }
  expect(requests).toEqual([]);
  press("Enter", false, path);
  press("Escape", false);
  // The same keys outside composition do work, which shows that the empty list above was not due
  // to missing handlers.
  expect(requests).toEqual(["resolve", "finish"]);
});
