/*
 * Adds six annotations to a sample PDF and checks that three come back as comments, with the
 * marked word quoted where there is one.
 */
import { samplePdf } from "@corvane/client-sdk/documents/testing/samples.ts";
import { getDocument } from "pdfjs-dist/legacy/build/pdf.mjs";
import { expect, test } from "vitest";
import { readPdfComments } from "./PdfComments.tsx";

test("what reviewers have written into a PDF is read with the words that they have marked", async () => {
  const remark = (type: string, entries: string) =>
    `<</Type/Annot/Subtype/${type}/Rect[20 96 69 112]/T(Ann)${entries}>>`;
  // Spans the same area as `Rect`, where “Payment” stands.
  const marked = "/QuadPoints[20 112 69 112 20 96 69 96]";
  // Three are left out: the highlight that repeats its marked word, the text with the hidden flag
  // 2, and the link.
  const remarks = [
    remark("Highlight", `${marked}/Contents(Too late)`),
    remark("Highlight", `${marked}/Contents(Payment)`),
    remark("Text", "/Contents(Ask Bob)"),
    remark("Line", "/L[20 96 69 112]/Contents(Move up)"),
    remark("Text", "/F 2/Contents(Hidden)"),
    remark("Link", "/Contents(More)"),
  ];
  const pdf = samplePdf("Payment in May").replace("/MediaBox", `/Annots[${remarks.join("")}]/MediaBox`);
  const loading = getDocument({ data: new TextEncoder().encode(pdf), verbosity: 0 });
  expect(await readPdfComments(await loading.promise)).toEqual([
    "“Payment” Ann: Too late",
    "Ann: Ask Bob",
    "Ann: Move up",
  ]);
  await loading.destroy();
});
