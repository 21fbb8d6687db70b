import { writeFile } from "node:fs/promises";
import path from "node:path";
import { sampleDocument } from "@corvane/client-sdk/documents/testing/samples.ts";
import { expect, test } from "vitest";
import { startConversation } from "../../testing/conversation.ts";

test("documents are read as text but never overwritten with it, and damaged ones fail with a code", async () => {
  const { cwd, prompt, runtime, toolResults, offeredTools } = await startConversation([
    { tool: "read_file", input: { path: "a.docx", lines: 1 } },
    { tool: "write_file", input: { path: "a.docx", content: "text" } },
    { tool: "read_file", input: { path: "cut.docx" } },
    { tool: "read_file", input: { path: "cut.pdf" } },
    { tool: "view_pages", input: { path: "a.docx" } },
    "Done.",
  ]);
  const document = await sampleDocument();
  const files = { "a.docx": document, "cut.docx": document.subarray(0, 900), "cut.pdf": "%PDF-1.7" };
  for (const [name, content] of Object.entries(files)) await writeFile(path.join(cwd, name), content);
  await prompt("Read");
  expect(toolResults()[0]).toBe("1\t# 季度报告\n(More follows: read on from line 2.)");
  expect(runtime.toolCalls.slice(1).map(({ output }) => output)).toEqual(
    [
      "TOOL_FILE_CHANGED",
      "TOOL_DOCUMENT_UNREADABLE",
      "TOOL_DOCUMENT_UNREADABLE",
      "TOOL_VISION_UNAVAILABLE",
    ].map((errorCode) => ({ errorCode })),
  );
  expect(offeredTools()).not.toContain("export_pdf");
});
