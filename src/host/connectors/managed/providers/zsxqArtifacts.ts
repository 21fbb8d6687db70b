/*
 * Installs the ZSXQ program and its skill as pinned in the release record, and later reads the
 * skill's files back. An install puts the program in place first, then rebuilds the skill folder
 * from its archive, and finally writes the notice beside the program. Reading back doesn't rely on
 * that install: it hashes the whole folder again and returns the files just when the result equals
 * the pinned tree digest.
 */
import { readdir, readFile, rm } from "node:fs/promises";
import path from "node:path";
import { writeFileAtomically } from "../../../files/atomicWrite.ts";
import { fail, HOST_REQUIRED, INSTALL_INTEGRITY } from "../codes.ts";
import type { ManagedInstallTask } from "../installTask.ts";
import type { ManagedOptions } from "../options.ts";
import { download, extractArchive, installRegistryPackage, listArchive } from "../packages.ts";
import { readRelease, treeDigest, ZSXQ_CLI_VERSION, type ManagedRelease } from "../release.ts";
import { hasDigest } from "../state.ts";

const ZSXQ_CLI_NOTICE = "zsxq-cli belongs to its publisher, and is used under the publisher's terms.\n";
const MEDIA_TYPES = new Map<string, string>([
  [".md", "text/markdown"],
  [".json", "application/json"],
]);

type SkillPin = ManagedRelease["zsxqSkill"];

const topFolder = ({ revision }: SkillPin) => `zsxq-skill-${revision}`;
const zsxqSkillRoot = (directory: string, pin: SkillPin) =>
  path.join(directory, "skill", topFolder(pin), "skills", "zsxq");

/** From the verified archive on every install, into an empty folder: whatever was added or edited goes. */
async function restoreSkill(options: ManagedOptions, task: ManagedInstallTask, pin: SkillPin): Promise<void> {
  const { directory } = task.files;
  const { repository, revision, sha256, size } = pin;
  const archive = path.join(directory, `skill-${revision}.tgz`);
  // An archive kept from an earlier install is used again if its digest still fits. A file that
  // can't be read counts as a mismatch, so a first install downloads here too.
  if (!(await hasDigest(archive, sha256)))
    await download(
      options,
      task,
      { url: `${repository}/tar.gz/${revision}`, sha256, maxBytes: size },
      archive,
    );
  const top = topFolder(pin);
  // For the top folder "zsxq-skill-ab12", the entry "zsxq-skill-ab12/LICENSE" passes, while
  // "zsxq-skill-ab12/../x" and names with a backslash fail. This runs before the removal below, so
  // a refused archive leaves the present skill folder alone.
  const isInside = (entry: string) => entry.startsWith(`${top}/`) && !/\.\.|\\/.test(entry);
  if (!(await listArchive(task, archive)).every(isInside)) fail(INSTALL_INTEGRITY);
  const target = path.join(directory, "skill");
  await rm(target, { recursive: true, force: true, maxRetries: 5 });
  await extractArchive(task, archive, target, [`${top}/LICENSE`, `${top}/skills/zsxq`]);
  const root = zsxqSkillRoot(directory, pin);
  // The licence lies at the top of the archive, outside the skill's root. Its copy becomes one of
  // the files that readZsxqSkillFiles hashes and returns, so the pinned tree digest has to include
  // it.
  await writeFileAtomically(path.join(root, "LICENSE"), await readFile(path.join(target, top, "LICENSE")));
  // The content is dropped: the read makes the install fail if the archive had no such file.
  await readFile(path.join(root, "SKILL.md"));
}

export async function installZsxqArtifacts(options: ManagedOptions, task: ManagedInstallTask) {
  const { zsxq, zsxqSkill } = await readRelease(options.resources);
  // A platform without an asset fails here, before anything is downloaded.
  const asset = zsxq.assets[options.platformKey] ?? fail(HOST_REQUIRED);
  const installed = await installRegistryPackage(options, task, {
    registry: zsxq.registry,
    vendor: "zsxq",
    version: ZSXQ_CLI_VERSION,
    asset,
    maxBytes: asset.size,
    otherFiles: ["package.json"],
  });
  await restoreSkill(options, task, zsxqSkill);
  // The executable's own name counts as one of the two levels: "pkg/bin/tool" leads to
  // "pkg/LICENSE.txt".
  await writeFileAtomically(path.join(installed.executable, "../../LICENSE.txt"), ZSXQ_CLI_NOTICE);
  return installed;
}

/** Only what was installed: a link could lead to the account's configuration. */
export async function readZsxqSkillFiles({ resources }: ManagedOptions, directory: string) {
  const pin = (await readRelease(resources)).zsxqSkill;
  const root = zsxqSkillRoot(directory, pin);
  const entries = await readdir(root, { recursive: true, withFileTypes: true });
  if (entries.some((entry) => entry.isSymbolicLink())) fail(INSTALL_INTEGRITY);
  const files = await Promise.all(
    entries
      .filter((entry) => entry.isFile())
      .map((entry) => path.join(entry.parentPath, entry.name))
      .sort()
      .map(async (file) => ({
        path: path.relative(root, file).replaceAll(path.sep, "/"),
        bytes: await readFile(file),
        mediaType: MEDIA_TYPES.get(path.extname(file)) ?? "text/plain",
      })),
  );
  // An added, missing, renamed or edited file changes the digest, and then no file is returned at
  // all.
  return treeDigest(files) === pin.tree ? files : fail(INSTALL_INTEGRITY);
}
