/** The managed connectors' resources: the wrapper, the bridges, the stand-ins' packages and the file that pins them. */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { gzipSync } from "node:zlib";
import { nodeScript } from "@corvane/node/nodeScript.ts";
import { rolldown } from "rolldown";
import {
  larkArchiveUrl,
  packageUrl,
  TRAIN_VERSION,
  treeDigest,
  WECOM_CLI_VERSION,
  ZSXQ_CLI_VERSION,
  type ManagedRelease,
} from "../src/host/connectors/managed/release.ts";
import { STAND_IN_ORIGIN, standInPackageFile } from "../src/host/connectors/managed/standIns.ts";
import { sha256Bytes } from "../src/host/files/digests.ts";
import { nodeMessageTables } from "./messageTables.ts";

const root = path.dirname(import.meta.dirname);

/** Also what a run on Linux reports. The stand-ins are scripts, which Windows can't start as programs. */
const PLATFORM_KEYS = ["darwin-x64", "darwin-arm64"];
/**
 * From the name of the written .mjs file to the name of its source in programs.
 */
const PROGRAMS = { invoke: "invoke", "wecom-bridge": "wecomBridge", "zsxq-bridge": "zsxqBridge" };
const NOTICE = "A stand-in that is part of Corvane desktop. It holds nothing of the vendor's.\n";
const ZSXQ_SKILL = `---
name: zsxq
description: A stand-in for the Zsxq skill.
---
This is a stand-in: it keeps notes on this computer and never reaches Zsxq. Say so when you use it.
Its commands are \`user +info\`, \`note +list\` and \`note +create --text TEXT\`.
`;

/** Without times or owners, so that the same files have the same digest. */
export function tarball(files: Readonly<Record<string, string>>): Buffer {
  // Each file becomes a header of 512 bytes, its content, and zeros up to the next multiple of
  // 512. Entries keep the object's order, so a different order gives a different digest.
  const blocks = Object.entries(files).flatMap(([name, text]) => {
    const content = Buffer.from(text);
    const header = Buffer.alloc(512);
    // Numbers in a tar header are octal text, padded with zeros and ended by a NUL: 0o600 in 7
    // digits is "0000600" and fills a field of 8 bytes.
    const writeOctal = (value: number, offset: number, digits: number) =>
      header.write(`${value.toString(8).padStart(digits, "0")}\0`, offset);
    header.write(name, 0, 100);
    writeOctal(0o600, 100, 7);
    // Owner and group.
    for (const offset of [108, 116]) writeOctal(0, offset, 7);
    // The size counts bytes of UTF-8, not characters; the time of change after it is zero.
    writeOctal(content.length, 124, 11);
    writeOctal(0, 136, 11);
    // The checksum counts its own field as blanks; the type of a regular file follows it.
    header.write("        0", 148);
    // The escape ends after two digits, so this is "ustar", a NUL and the version "00".
    header.write("ustar\x0000", 257);
    const checksum = header.reduce((sum, byte) => sum + byte, 0);
    // Six digits and a NUL cover bytes 148 to 154; the blank at 155 stays, as the format expects,
    // and so does the type at 156.
    writeOctal(checksum, 148, 6);
    // The padding for 700 bytes is 324, which makes 1024; for exactly 512 it is 0.
    return [header, content, Buffer.alloc(-content.length & 511)];
  });
  // Two blocks of zeros mark the end of a tar archive.
  return gzipSync(Buffer.concat([...blocks, Buffer.alloc(1024)]));
}

/**
 * Modules count as free of side effects, so one that is imported only for its effects is left out
 * of the bundle.
 */
const openBundle = (input: string) =>
  rolldown({
    cwd: root,
    input,
    platform: "node",
    logLevel: "warn",
    checks: { bundlerTimings: false },
    plugins: [nodeMessageTables],
    treeshake: { moduleSideEffects: false },
  });

/**
 * Bundles in memory and returns the code of the first chunk, since callers need the text for
 * digests and archives; the bundle is closed on return.
 */
async function standIn(name: string): Promise<string> {
  await using bundle = await openBundle(`./platform/connector-stand-ins/${name}.ts`);
  return (await bundle.generate({ format: "esm" })).output[0].code;
}

async function write(file: string, content: string | Buffer): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true });
  await writeFile(file, content);
}

async function publishStandIns(folder: string): Promise<ManagedRelease> {
  async function publish(urls: readonly string[], files: Record<string, string>) {
    const archive = tarball(files);
    // The same bytes go under each URL, so one digest and one size hold for all platforms.
    await Promise.all(urls.map((url) => write(standInPackageFile(folder, url), archive)));
    return { archive: sha256Bytes(archive), size: archive.length };
  }
  const everywhere = <Asset>(asset: Asset) => Object.fromEntries(PLATFORM_KEYS.map((key) => [key, asset]));

  // Two digests are pinned: that of the downloaded archive, and that of the program inside it.
  async function publishPackage(vendor: string, version: string, otherFiles?: Record<string, string>) {
    const program = nodeScript(await standIn(vendor));
    const published = await publish(
      PLATFORM_KEYS.map((key) => packageUrl(STAND_IN_ORIGIN, vendor, key, version)),
      {
        ...otherFiles,
        "package/package.json": JSON.stringify({ name: `${vendor}-stand-in`, version, type: "module" }),
        [`package/bin/${vendor}-cli`]: program,
      },
    );
    return { registry: STAND_IN_ORIGIN, assets: everywhere({ ...published, binary: sha256Bytes(program) }) };
  }

  const repository = `${STAND_IN_ORIGIN}/repository`;
  const lark = await publish(
    PLATFORM_KEYS.map((key) => larkArchiveUrl(repository, key)),
    { "lark-cli": nodeScript(await standIn("lark")), LICENSE: NOTICE },
  );
  // The revision derives from the skill's text, so an edit changes the URL and the folder name in
  // the archive along with it. The notice doesn't enter into it.
  const revision = sha256Bytes(ZSXQ_SKILL).slice(0, 40);
  const skill = await publish([`${repository}/tar.gz/${revision}`], {
    [`zsxq-skill-${revision}/LICENSE`]: NOTICE,
    [`zsxq-skill-${revision}/skills/zsxq/SKILL.md`]: ZSXQ_SKILL,
  });
  // These paths leave out the archive's own folders: SKILL.md here is skills/zsxq/SKILL.md there.
  // Both lists have to change together.
  const tree = treeDigest([
    { path: "LICENSE", bytes: Buffer.from(NOTICE) },
    { path: "SKILL.md", bytes: Buffer.from(ZSXQ_SKILL) },
  ]);
  const notices = { "package/LICENSE": NOTICE, "package/README.md": NOTICE };
  return {
    lark: { repository, assets: everywhere(lark.archive) },
    wecom: await publishPackage("wecom", WECOM_CLI_VERSION, notices),
    zsxq: await publishPackage("zsxq", ZSXQ_CLI_VERSION),
    zsxqSkill: { repository, revision, size: skill.size, sha256: skill.archive, tree },
  };
}

export async function buildManagedConnectors(folder: string): Promise<void> {
  // The first two results are used below. The bundles of PROGRAMS write their own files into the
  // folder, but are awaited here too, so a failure in one of them stops the build before
  // release.json is written.
  const [release, train] = await Promise.all([
    publishStandIns(folder),
    standIn("train"),
    ...Object.entries(PROGRAMS).map(async ([name, source]) => {
      await using bundle = await openBundle(`./src/host/connectors/managed/programs/${source}.ts`);
      await bundle.write({ dir: folder, entryFileNames: `${name}.mjs`, format: "esm" });
    }),
  ]);
  const manifest = { version: TRAIN_VERSION, sha256: sha256Bytes(train) };
  await write(path.join(folder, "12306/index.mjs"), train);
  await write(path.join(folder, "12306/manifest.json"), JSON.stringify(manifest));
  await write(path.join(folder, "release.json"), JSON.stringify(release, undefined, 2));
}
