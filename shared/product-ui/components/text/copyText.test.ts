/*
 * Checks the fallback for a refused clipboard: copying through a temporary textarea inside the
 * open dialog, with the focus restored afterwards.
 */
import { afterEach, expect, test, vi } from "vitest";
import { copyTextToClipboard } from "./copyText.ts";

afterEach(() => vi.unstubAllGlobals());

test("a text that the clipboard refuses is copied from where the focus is, which stays there", async () => {
  vi.stubGlobal("navigator", {
    clipboard: { writeText: () => Promise.reject(new Error("NotAllowedError")) },
  });
  const dialog = document.body.appendChild(document.createElement("div"));
  dialog.setAttribute("role", "dialog");
  const input = dialog.appendChild(document.createElement("input"));
  input.focus();
  let copied: unknown;
  // Reads the textarea while it exists, and succeeds for "a token" only, so that the second copy
  // fails both ways and must reject.
  document.execCommand = () => {
    copied = dialog.querySelector("textarea")?.value;
    return copied === "a token";
  };
  await copyTextToClipboard("a token");
  expect([copied, document.activeElement, dialog.querySelector("textarea")]).toEqual([
    "a token",
    input,
    null,
  ]);
  await expect(copyTextToClipboard("another")).rejects.toThrow("WORKBENCH_COPY_FAILED");
});
