import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import path from "node:path";
import type { ExecutionAssignment } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../src/host/testing/temporaryFolder.ts";
import { prepareFolder } from "./folder.ts";
import type { Lease } from "./lease.ts";
import { promptFor } from "./prompt.ts";

test("a skill is installed where the instructions say, and can't write outside its folder", async () => {
  const root = await temporaryFolder();
  const withSkill = (file: string) =>
    ({
      attemptId: randomUUID(),
      fencingToken: 1,
      inputs: [],
      answers: [],
      skills: [{ name: "../tax", description: "Rates", files: [{ path: file, content: "19 %" }] }],
    }) as unknown as ExecutionAssignment;
  const prepare = (assignment: ExecutionAssignment) =>
    prepareFolder(root, assignment, { runner: {} } as Lease, new AbortController().signal);

  const assignment = withSkill("SKILL.md");
  const folder = await prepare(assignment);
  const [, named = ""] =
    /- (\.skills\/\S+): Rates/.exec(promptFor(assignment, folder, false)._meta.corvane.instructions) ?? [];
  expect(await readFile(path.join(folder.workspace, named), "utf8")).toBe("19 %");
  for (const file of ["../../escape.md", path.join(root, "escape.md")]) {
    await expect(prepare(withSkill(file))).rejects.toThrow("EXECUTION_SKILL_PATH_INVALID");
  }
});
