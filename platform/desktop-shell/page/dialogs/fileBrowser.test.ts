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
  void browser.start();
  submit();
  expect(button.disabled).toBe(true);

  respond(requests[0]!.id, { path: "/work/", trail: [] });
  await vi.waitUntil(() => !button.disabled);
  submit();
  expect(requests.filter(({ name }) => name === "finish")).toMatchObject([{ values: [["/work/"]] }]);
});
