import { sampleDocument, sampleWorkbook, zipOf } from "@corvane/client-sdk/documents/testing/samples.ts";
import { workbenchAttachmentMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import type { OfficeDocumentPreview } from "../../shared/workbench/files.ts";
import { createOfficeDocumentPreviewer } from "./officeDocumentPreview.ts";

const file = (name: string, bytes: Uint8Array = Buffer.from("x")) => ({
  name,
  bytes,
  mediaType: workbenchAttachmentMediaType(name),
});
const remote = (kind: string, content: string) => ({
  preview: async () => ({ kind, content, mediaType: "text/html", name: "a" }) as OfficeDocumentPreview,
});

test("without an office suite, each file ends at its own fallback", async () => {
  const preview = createOfficeDocumentPreviewer(async () => Buffer.from("no PDF"));
  const cases = [
    [file("a.DOCX", await sampleDocument()), "HTML_SANDBOX content only, source"],
    [file("a.xlsx", await sampleWorkbook()), "HTML_SANDBOX source"],
    [file("broken.xlsx"), "DOWNLOAD source"],
    [file("talk.potm"), "DOWNLOAD source"],
    [file("a.doc"), "DOWNLOAD "],
    [file("a.pdf"), "PDF "],
    [file("a.csv"), "TEXT "],
  ] as const;
  for (const [input, expected] of cases) {
    const { kind, contentOnly, annotationSource } = await preview("w", input, {
      preview: () => Promise.reject(new Error()),
    });
    expect(`${kind} ${contentOnly ? "content only, " : ""}${annotationSource ? "source" : ""}`).toBe(
      expected,
    );
  }
});

test("a document's comments, which its pages lack, come with them", async () => {
  const comment = `<w:comment w:author="Ann"><w:p><w:r><w:t>Too late</w:t></w:r></w:p></w:comment>`;
  const document = await zipOf({ "word/document.xml": "<w:body/>", "word/comments.xml": comment });
  const preview = createOfficeDocumentPreviewer(async () => Buffer.from("%PDF-"));
  expect((await preview("w", file("a.docx", document))).comments).toEqual(["Ann: Too late"]);
  expect(
    (await preview("w", file("a.docx", document), remote("OFFICE", "https://v"))).comments,
  ).toBeUndefined();
});

test("the platform's viewer wins only when it is one, and is never cached", async () => {
  const preview = createOfficeDocumentPreviewer(async () => Buffer.from("%PDF-"));
  const kinds = [];
  for (const port of [
    remote("SPREADSHEET", "https://v"),
    remote("OFFICE", " "),
    remote("TEXT", "a"),
    remote("OFFICE", "https://v"),
  ]) {
    kinds.push((await preview("w", file("a.docx"), port)).kind);
  }
  expect(kinds).toEqual(["SPREADSHEET", "PDF", "PDF", "OFFICE"]);
});

test("a workbook is a grid wherever there is an office suite", async () => {
  const preview = createOfficeDocumentPreviewer(async () => Buffer.from("%PDF-"));
  const workbook = file("a.xlsx", await sampleWorkbook());
  expect((await preview("w", workbook, remote("SPREADSHEET", "https://v"))).kind).toBe("HTML_SANDBOX");
  expect((await preview("w", file("broken.xlsx"), remote("SPREADSHEET", "https://v"))).kind).toBe(
    "SPREADSHEET",
  );
});

test("conversions are shared and cached by workspace, for a fixed time and within a size", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const converted: string[] = [];
  const preview = createOfficeDocumentPreviewer(async ({ name }) => {
    converted.push(name);
    return Buffer.alloc(name === "huge.doc" ? 64 * 1024 * 1024 : 5, "%PDF-");
  });
  const [first] = await Promise.all([preview("w", file("a.doc")), preview("w", file("a.doc"))]);
  (first.content as Uint8Array).fill(0);
  vi.advanceTimersByTime(299_999);
  expect((await preview("w", file("a.doc"))).content[0]).toBe(37);
  expect(converted).toHaveLength(1);
  await preview("other", file("a.doc"));
  vi.advanceTimersByTime(1);
  for (const name of ["a.doc", "huge.doc", "huge.doc", "a.doc"]) await preview("w", file(name));
  expect(converted.join()).toBe("a.doc,a.doc,a.doc,huge.doc,a.doc");
});
