/*
 * Pins down how copied HTML turns into plain text, and that a download counts as a file only if
 * its size matches the attachment.
 */
import { afterEach, expect, test, vi } from "vitest";
import { fetchClipboardAttachment, htmlToPlainText } from "./clipboard.ts";

// Puts the real fetch back, so that the stub doesn't leak into other tests.
afterEach(() => vi.unstubAllGlobals());

test.each([
  ["<p>a</p><p>b</p>", "a\nb"],
  ["<div><p>a</p></div>", "a"],
  ["<table><tr><td>x</td><td>y</td></tr><tr><td>z</td></tr></table>", "x\ty\nz"],
  ["a<p></p><p></p><p></p><p></p>b", "a\n\nb"],
  ["one<br>two<button>Copy</button><script>alert(1)</script>", "one\ntwo"],
])("%s is copied as %j", (html, text) => {
  expect(htmlToPlainText(html)).toBe(text);
});

test("a download that was cut off is no file", async () => {
  // The stubbed body "four" has 4 bytes, so length 4 passes and the length 5 used further down
  // stands for a cut-off download.
  const file = { id: "f", fileName: "a.txt", mediaType: "text/plain", length: 4 };
  const downloadHref = vi.fn(() => "cvn-file://content/w/f");
  // Makes a new Response for each call, since a body can be read only once.
  vi.stubGlobal("fetch", async () => new Response("four"));
  expect((await fetchClipboardAttachment({ downloadHref }, file)).name).toBe("a.txt");
  // The file above has no version, so 0 must be filled in.
  expect(downloadHref).toHaveBeenCalledWith(expect.objectContaining({ version: 0 }));
  const cut = fetchClipboardAttachment({ downloadHref }, { ...file, length: 5 });
  await expect(cut).rejects.toThrow("WORK_MESSAGE_CLIPBOARD_FILE_UNAVAILABLE");
  await expect(fetchClipboardAttachment({}, file)).rejects.toThrow("FILE_UNAVAILABLE");
});
