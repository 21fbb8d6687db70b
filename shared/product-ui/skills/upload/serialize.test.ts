/*
 * Checks that the message for a refused file name still tells which file it was.
 */
import { createTranslator } from "@corvane/localization";
import { expect, test } from "vitest";
import { skillOperationError } from "../errors.ts";
import { serializeSkillUploadFiles } from "./serialize.ts";

test("a file whose name Windows refuses is named", async () => {
  // Each file has content, so the check for an empty selection passes.
  const files = ["SKILL.md", "aux.h"].map((name) => new File(["x"], name));
  const failure = await serializeSkillUploadFiles(files).catch((error: unknown) => error);
  expect(skillOperationError(failure, createTranslator("en-US"))).toContain("aux.h");
});
