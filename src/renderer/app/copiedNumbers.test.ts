/*
 * Selects part of a rendered list, fires a copy event and compares the plain text put on the
 * clipboard, with whitespace removed.
 */
import { expect, test } from "vitest";
import { copyNumbers } from "./copiedNumbers.ts";

const LIST = `<ol start="24"><li>Dec</li><li value="31"><p>Dec</p></li></ol>`;

// Starting at offset 1 of the first "Dec" cuts that item, so it gives "ec" without "24.", while
// the next keeps "31.". The last list lies outside the markdown container, so the handler sets
// nothing.
test.each([
  [`<div class="cvn-markdown"><p>Closed</p>${LIST}</div>`, "p", 0, "Closed24.Dec31.Dec"],
  [`<div class="cvn-markdown">${LIST}</div>`, "li", 1, "ec31.Dec"],
  [
    `<div class="cvn-markdown"><ul><li><input type="checkbox"> Call</li><li><input type="checkbox" checked> Pay</li></ul></div>`,
    "ul",
    0,
    "-[]Call-[x]",
  ],
  [
    `<div class="cvn-markdown"><p>See</p><ol><li><button>Lease.pdf</button><p>ends</p></li></ol></div>`,
    "p",
    0,
    "See1.Lease.pdfends",
  ],
  [`<ol><li>Menu</li><li>Item</li></ol>`, "li", 0, ""],
])("of %s, what is selected is copied with its numbers", (html, first, offset, text) => {
  document.body.innerHTML = html;
  copyNumbers();
  const range = document.createRange();
  range.setStart(document.querySelector(first)?.firstChild as Node, offset);
  // Offset 1 counts characters in a text node but children in an element: " Pay" yields only its
  // space, whereas a paragraph is taken whole.
  range.setEnd(document.querySelector("li:last-child")?.lastChild as Node, 1);
  getSelection()?.removeAllRanges();
  getSelection()?.addRange(range);
  const clipboardData = new DataTransfer();
  document.body.dispatchEvent(new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true }));
  expect(clipboardData.getData("text/plain").replace(/\s/g, "")).toBe(text);
});
