/*
 * Runs prepareFolder on temporary folders, with leases that hold no more than each case reaches.
 * Two cases write their inputs to disk beforehand, under the attempt's id and fencing token 1.
 * prepareFolder then finds them present and downloads nothing. The case about file times does
 * download, from a local server. Where it matters what the agent is told, the prepared folder goes
 * on to promptFor.
 */
import { hash, randomUUID } from "node:crypto";
import { once } from "node:events";
import { mkdir, readFile, stat, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import type { ExecutionAssignment } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import {
  DEVELOPMENT_PACKAGE_NAME,
  DEVELOPMENT_PATCH_NAME,
} from "@corvane/client-sdk/quickCreate/development.ts";
import { DEVELOPMENT_PACKAGE_FORMAT } from "@corvane/client-sdk/quickCreate/developmentPackage.ts";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "../../../src/host/testing/temporaryFolder.ts";
import { prepareFolder } from "./folder.ts";
import type { Lease } from "./lease.ts";
import { promptFor } from "./prompt.ts";

test("a skill is installed where the instructions say, and can't write outside its folder", async () => {
  const root = await temporaryFolder();
  // The skill's name tries to climb, too: safeName turns "../tax" into ".._tax", a single segment
  // below .skills.
  const withSkill = (file: string) =>
    ({
      attemptId: randomUUID(),
      fencingToken: 1,
      inputs: [],
      answers: [],
      skills: [
        {
          name: "../tax",
          description: "Rates",
          files: [file, "cantons.md"].map((name) => ({ path: name, content: "19 %" })),
        },
      ],
    }) as unknown as ExecutionAssignment;
  const prepare = (assignment: ExecutionAssignment) =>
    prepareFolder(root, assignment, { runner: {} } as Lease, new AbortController().signal);

  const assignment = withSkill("SKILL.md");
  const folder = await prepare(assignment);
  // The captured path is relative to the workspace. If the instructions don't match, the empty
  // fallback makes the read below hit the workspace folder itself, which fails the test.
  const [, named = ""] =
    /- (\.skills\/\S+): Rates \(with cantons\.md\)/.exec(
      promptFor(assignment, folder, false)._meta.corvane.instructions,
    ) ?? [];
  expect(await readFile(path.join(folder.workspace, named), "utf8")).toBe("19 %");
  // The first path climbs from the skill's folder to the workspace. The second is absolute, which
  // makes path.resolve drop the skill's folder. Both then miss the folder's prefix and are refused
  // before that file is written.
  for (const file of ["../../escape.md", path.join(root, "escape.md")]) {
    await expect(prepare(withSkill(file))).rejects.toThrow("EXECUTION_SKILL_PATH_INVALID");
  }
});

test("an agent sees when each file came, and not when it was downloaded", async () => {
  // The body must be "120", the text whose digest the input carries, or the download ends with a
  // digest mismatch. Port 0 lets the system choose a free port, which is known once the server
  // listens.
  const server = createServer((_request, response) => response.end("120")).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const serverUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const client = { grantExecutionInputV2: async () => ({ contentUri: "/prices" }) };
  const createdAt = "2026-05-04T08:00:00.000Z";
  const assignment = {
    attemptId: randomUUID(),
    fencingToken: 1,
    skills: [],
    inputs: [{ fileId: "a", fileName: "prices.txt", sha256: hash("sha256", "120"), createdAt }],
  } as unknown as ExecutionAssignment;
  // The identity is spread into the grant call, so it has to be iterable; an empty one adds no
  // arguments.
  const lease = { runner: { serverUrl, client, identity: [] } } as unknown as Lease;
  const { signal } = new AbortController();
  const { inputs } = await prepareFolder(await temporaryFolder(), assignment, lease, signal);
  // The time is set on the partial download, after its digest is checked, and has to survive the
  // move into the inputs folder.
  expect((await stat(inputs[0]?.path ?? "")).mtime.toISOString()).toBe(createdAt);
});

test("what an earlier agent has changed in the repository is there once, where the patch is made from", async () => {
  const root = await temporaryFolder();
  const assignment = {
    attemptId: randomUUID(),
    fencingToken: 1,
    answers: [],
    skills: [],
    inputs: [
      { fileId: "b", fileName: DEVELOPMENT_PACKAGE_NAME },
      { fileId: "c", fileName: DEVELOPMENT_PATCH_NAME },
      { fileId: "a", fileName: "main.ts", place: "repository/src/main.ts", sha256: hash("sha256", "2") },
      // Others have changed it, too, or deleted it since.
      { fileId: "d", fileName: "price.ts", place: "repository/price.ts", sha256: "" },
      { fileId: "e", fileName: "old.ts", place: "repository/old.ts", sha256: "" },
    ],
  } as unknown as ExecutionAssignment;
  // Only main.ts matches the digest of its input. The empty digests of the other two can't match,
  // so it is the patch that keeps them from being placed a second time.
  const contents = { "src/main.ts": "2", "price.ts": "1\n", "old.ts": "1\n" };
  const tree = Object.entries(contents).map(([name, text]) => ({
    path: name,
    sha256: hash("sha256", text),
    executable: false,
  }));
  // Baseline and workspace are the same tree, so the changes come from the patch alone. Contents
  // are keyed by digest, and the two files with "1\n" share one entry.
  const source = {
    format: DEVELOPMENT_PACKAGE_FORMAT,
    repositoryRef: "shop",
    baseCommit: "a".repeat(40),
    baseline: tree,
    workspace: tree,
    contents: Object.fromEntries(Object.values(contents).map((text) => [hash("sha256", text), btoa(text)])),
  };
  const inputs = path.join(root, assignment.attemptId, "1/workspace/inputs");
  await mkdir(inputs, { recursive: true });
  await writeFile(path.join(inputs, DEVELOPMENT_PACKAGE_NAME), JSON.stringify(source));
  const patch = `diff --git a/old.ts b/old.ts
deleted file mode 100644
--- a/old.ts
+++ /dev/null
@@ -1 +0,0 @@
-1
diff --git a/price.ts b/price.ts
--- a/price.ts
+++ b/price.ts
@@ -1 +1 @@
-1
+2
`;
  await writeFile(path.join(inputs, DEVELOPMENT_PATCH_NAME), patch);

  const lease = { runner: {} } as Lease;
  const folder = await prepareFolder(root, assignment, lease, new AbortController().signal);
  const { prompt } = promptFor(assignment, folder, false);
  // An array here must match in length as well, so a second price.ts under inputs would fail. The
  // deleted old.ts has no digest after unpacking and is left out.
  expect(prompt.slice(1)).toMatchObject([
    { name: DEVELOPMENT_PATCH_NAME },
    { uri: expect.stringMatching(/workspace\/repository\/src\/main\.ts$/) },
    { uri: expect.stringMatching(/workspace\/repository\/price\.ts$/) },
  ]);
});

test("a changed namesake, which has its own name since, stays under that", async () => {
  const root = await temporaryFolder();
  const attemptId = randomUUID();
  const inputs = path.join(root, attemptId, "1/workspace/inputs");
  await mkdir(inputs, { recursive: true });
  // All three names exist already. A wrongly chosen name such as 4-a.png would need a download,
  // for which this lease has no client.
  for (const name of ["a.png", "2-a.png", "3-a.png"]) await writeFile(path.join(inputs, name), "");
  const assignment = {
    attemptId,
    fencingToken: 1,
    skills: [],
    inputs: ["a.png", "a.png", "2-a.png"].map((fileName) => ({ fileName })),
  } as unknown as ExecutionAssignment;
  const lease = { runner: {} } as Lease;
  const folder = await prepareFolder(root, assignment, lease, new AbortController().signal);
  // The second a.png finds its name taken, skips 2-a.png because the third input reserves it, and
  // gets 3-a.png. The third may use the reserved name, as it is the one it asked for.
  expect(folder.inputs.map((each) => path.basename(each.path))).toEqual(["a.png", "3-a.png", "2-a.png"]);
});
