/*
 * Stages three in-memory files and checks that each arrives under its own name, with a relative
 * path only where that path is accepted.
 */
import { expect, test } from "vitest";
import type { WorkbenchByteFile } from "../../../shared/workbench/files.ts";
import { stageDesktopWorkbenchAttachments } from "./staging.ts";

test("a folder with names that another system refuses is attached whole", async () => {
  const paths = ["src/main.c", "src/aux.h", "notes/meeting 10:30.txt"];
  // webkitRelativePath is a read-only getter on File, so the test defines a property of the same
  // name on each object.
  const files = paths.map((webkitRelativePath) =>
    Object.defineProperty(new File(["x"], webkitRelativePath.split("/").at(-1) ?? ""), "webkitRelativePath", {
      value: webkitRelativePath,
    }),
  );
  const sent: WorkbenchByteFile[] = [];
  await stageDesktopWorkbenchAttachments(
    files,
    () => "",
    async (staged) => {
      sent.push(...staged);
      return [];
    },
  );
  expect(sent.map(({ name, relativePath }) => [name, relativePath])).toEqual([
    ["main.c", "src/main.c"],
    ["aux.h", undefined],
    ["meeting 10:30.txt", undefined],
  ]);
});
