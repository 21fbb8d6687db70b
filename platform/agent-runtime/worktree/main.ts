/** The development-workspace command: one JSON request on standard input, one JSON response on standard output. */
import { mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { json } from "node:stream/consumers";
import {
  DEVELOPMENT_CONTENT_SCOPE,
  DEVELOPMENT_PACKAGE_NAME,
  type DevelopmentPreview,
} from "@corvane/client-sdk/quickCreate/development.ts";
import {
  DEVELOPMENT_PACKAGE_FORMAT,
  type DevelopmentPackage,
} from "@corvane/client-sdk/quickCreate/developmentPackage.ts";
import * as z from "zod/mini";
import { takeSnapshot } from "./snapshot.ts";

const repository = { workspaceRoot: z.string(), repositoryRef: z.string() };
/**
 * An export must repeat the revision and base commit of an earlier preview. The literal `true`
 * makes parsing fail without the authorization, before the repository is read.
 */
const requestSchema = z.union([
  z.object({ operation: z.literal("input-preview"), ...repository }),
  z.object({
    operation: z.literal("input-export"),
    ...repository,
    revision: z.string(),
    baseCommit: z.string(),
    includeUncommitted: z.boolean(),
    transferAuthorized: z.literal(true),
  }),
]);

async function respond(
  request: z.infer<typeof requestSchema>,
): Promise<DevelopmentPreview | { bundlePath: string }> {
  const { repositoryRef } = request;
  // Preview and export both take a fresh snapshot. Taking out the two file lists and the bytes
  // leaves a summary that a preview can return: commit, revision, changes, total size and the
  // number of skipped files.
  const { baseline, workspace, contents, ...summary } = await takeSnapshot(request.workspaceRoot);
  if (request.operation === "input-preview") {
    return {
      schemaVersion: 1,
      contentScope: DEVELOPMENT_CONTENT_SCOPE,
      repositoryRef,
      fileCount: workspace.length,
      ...summary,
    };
  }
  const { revision, baseCommit, changes } = summary;
  // The revision hashes the commit with each file's path, digest and executable bit, so an edit
  // made after the preview stops the export instead of packing a state that was not previewed.
  if (revision !== request.revision || baseCommit !== request.baseCommit)
    throw new Error("The repository has changed since the preview.");
  if (changes.length > 0 && !request.includeUncommitted) throw new Error("There are uncommitted changes.");
  // Contents are keyed by digest, so a file that is the same in both lists is stored once.
  const bundle: DevelopmentPackage = {
    format: DEVELOPMENT_PACKAGE_FORMAT,
    repositoryRef,
    baseCommit,
    baseline,
    workspace,
    contents: Object.fromEntries([...contents].map(([sha256, bytes]) => [sha256, bytes.toString("base64")])),
  };
  const bundlePath = path.join(
    await mkdtemp(path.join(tmpdir(), "corvane-development-")),
    DEVELOPMENT_PACKAGE_NAME,
  );
  await writeFile(bundlePath, JSON.stringify(bundle), { mode: 0o600 });
  return { bundlePath };
}

// Standard output stays empty unless the whole response is ready; a failure gives a message on
// standard error and exit status 1.
try {
  process.stdout.write(JSON.stringify(await respond(requestSchema.parse(await json(process.stdin)))));
} catch (failure) {
  process.stderr.write(`${failure instanceof Error ? failure.message : "The request failed."}\n`);
  process.exitCode = 1;
}
