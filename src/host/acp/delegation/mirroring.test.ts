/*
 * Runs the mirroring functions against real folders and links in a temporary directory. Each test
 * calls folders for a fresh tree, in which an attempt's workspace lies beside a folder that it
 * must not reach. The tests then look at the returned paths and at what is on disk, since a
 * skipped file shows only as a missing result.
 */
import { mkdir, mkdtemp, readdir, readFile, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { expect, onTestFinished, test } from "vitest";
import {
  keepOrchestrationFiles,
  mirrorDelegatedAttachmentDelivery,
  mirrorDelegatedToolImagePreviews,
} from "./mirroring.ts";

const ATTEMPT = "11111111-1111-4111-8111-111111111111";
/**
 * In upper case, so that the delivery test can see the id come back in lower case.
 */
const FILE_ID = "AAAAAAAA-1111-4111-8111-111111111111";
const call = { id: "t", name: "attachment_upload", title: "", kind: "other", status: "completed" } as const;

async function folders() {
  const root = await realpath(await mkdtemp(path.join(tmpdir(), "corvane-mirror-")));
  onTestFinished(() => rm(root, { recursive: true }));
  const host = { cwd: path.join(root, "task"), delegatedWorkspacesRoot: path.join(root, "runs") };
  const attempt = path.join(root, "runs", ATTEMPT);
  const workspace = path.join(attempt, "3", "workspace");
  const outside = path.join(root, "outside");
  for (const folder of [host.cwd, workspace, outside]) await mkdir(folder, { recursive: true });
  // Each file contains its own name, so reading a copy tells which source it came from.
  for (const name of ["a.PNG", "b.svg", "report.md"]) await writeFile(path.join(workspace, name), name);
  await writeFile(path.join(outside, "secret.png"), "secret");
  // One link leads from the workspace to a file outside, the other passes generation 3 off as
  // generation 4.
  await symlink(path.join(outside, "secret.png"), path.join(workspace, "link.png"));
  await symlink(path.join(attempt, "3"), path.join(attempt, "4"));
  return {
    host,
    outside,
    // Undefined when the tool call comes back without mirrored paths.
    previews: async (paths: string[], token = 3) =>
      valueAt(
        await mirrorDelegatedToolImagePreviews(host, ATTEMPT, { ...call, input: { paths } }, token),
        "output",
        "delegatedPreviewPaths",
      ),
    deliver: (input: object, token = 3) =>
      mirrorDelegatedAttachmentDelivery(
        host,
        ATTEMPT,
        { ...call, input },
        `任务附件已上传：attachment://${FILE_ID}`,
        token,
      ),
  };
}

test("only raster images of the attempt's own generation are mirrored", async () => {
  const { host, outside, previews } = await folders();
  // The first path climbs over workspace, 3, the attempt and runs, and so reaches a file that
  // exists: it is dropped for where it lies, not for being absent. Of the five names only a.PNG is
  // left.
  const named = [
    "../../../../outside/secret.png",
    path.join(outside, "secret.png"),
    "link.png",
    "b.svg",
    "a.PNG",
  ];
  const mirrored = (await previews(named)) as string[];
  expect(mirrored).toEqual([
    expect.stringMatching(/^\.corvane-agentic\/delegated-previews\/.{36}\/[0-9a-f]{12}-a\.PNG$/),
  ]);
  expect(await readFile(path.join(host.cwd, mirrored[0] ?? ""), "utf8")).toBe("a.PNG");
  // Path, size and modification time are the same, so the second call arrives at the same copy.
  expect(await previews(named)).toEqual(mirrored);
  // Generation 0 is out of range, 2 has no folder and 4 is a link.
  for (const token of [0, 2, 4]) expect(await previews(["a.PNG"], token)).toBeUndefined();
});

test("a delivery needs a file of the attempt and a bare name", async () => {
  const { host, deliver } = await folders();
  expect(await deliver({ path: "link.png" })).toBeUndefined();
  expect(await deliver({ path: "report.md", fileName: "../report.md" })).toBeUndefined();
  const delivery = await deliver({ path: "report.md" });
  // The size is that of the text "report.md", 9 bytes, and the media type comes from the name
  // because the input declares none.
  expect(delivery).toMatchObject({
    attachmentId: FILE_ID.toLowerCase(),
    resource: { name: "report.md", mediaType: "text/markdown", size: 9 },
  });
  expect(await readFile(path.join(host.cwd, delivery?.path ?? ""), "utf8")).toBe("report.md");
});

test("nothing is written where a link leads out of the conversation's folder", async () => {
  const { host, outside, previews, deliver } = await folders();
  await symlink(outside, path.join(host.cwd, ".corvane-agentic"));
  expect([await previews(["a.PNG"]), await deliver({ path: "report.md" })]).toEqual([undefined, undefined]);
  // The results alone wouldn't show a file written through the link before the failure, so the
  // folder itself is read.
  expect(await readdir(outside)).toEqual(["secret.png"]);
});

test("an orchestration's file that has been changed since stays so, and without the folder there are none", async () => {
  const { host } = await folders();
  const load = async () => ({ fileName: "plan.md", mediaType: "text/markdown", bytes: Buffer.from("Plan") });
  const keep = () =>
    keepOrchestrationFiles(host, ATTEMPT, [{ id: FILE_ID, length: 4, load }], new AbortController().signal);
  // If nothing was kept, the path below is the folder itself, and reading it fails the test.
  const [kept = ""] = await keep();
  const copy = path.join(host.cwd, kept);
  expect(await readFile(copy, "utf8")).toBe("Plan");
  await writeFile(copy, "Changed");
  // The second call reports the same path, though it leaves the changed text alone.
  expect([await keep(), await readFile(copy, "utf8")]).toEqual([[kept], "Changed"]);
  await rm(host.cwd, { recursive: true });
  expect(await keep()).toEqual([]);
});
