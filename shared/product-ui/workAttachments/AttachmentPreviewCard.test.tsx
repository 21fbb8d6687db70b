/*
 * Checks that a card shows a file's name without its direction mark, with the real ending last.
 */
import { expect, test } from "vitest";
import { pageText, show } from "../../../src/renderer/testing/page.tsx";
import { AttachmentPreviewCard } from "./AttachmentPreviewCard.tsx";

test("a direction mark in a file's name can't hide what kind of file it is", async () => {
  // U+202E makes the letters after it run backwards, so fdp.exe would read as exe.pdf.
  const rightToLeft = String.fromCodePoint(0x202e);
  await show(
    <AttachmentPreviewCard fileName={`invoice-${rightToLeft}fdp.exe`} onPreview={() => undefined} />,
  );
  expect(pageText()).toContain("invoice-fdp.exe");
});
