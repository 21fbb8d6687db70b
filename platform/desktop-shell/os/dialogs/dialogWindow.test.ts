/*
 * Checks that a dialog whose signal is aborted while its window is still opening closes that
 * window and yields no result.
 */
import { expect, test, vi } from "vitest";
import type { OwnPage } from "../../window/ownPages.ts";
import type { DialogContent } from "./contract.ts";
import { showDialog } from "./dialogWindow.ts";

test("a question that is withdrawn while its window opens doesn't stay", async () => {
  const withdrawn = new AbortController();
  const never = new Promise(() => undefined);
  const page = { close: vi.fn(), closed: never, session: { on: () => undefined, send: () => never } };
  // The abort falls inside the opening, after the first check of the signal and before the page is
  // handed over.
  const open = async () => {
    withdrawn.abort();
    return page as unknown as OwnPage;
  };
  const size = { width: 1, height: 1 };
  const options = { open, icon: "", parent: undefined, size, signal: withdrawn.signal };
  expect(await showDialog(options, {} as DialogContent)).toBeUndefined();
  expect(page.close).toHaveBeenCalled();
});
