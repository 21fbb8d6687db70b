/** Packs the example office platform's command-line tool as its registry serves it. */
import { createHash } from "node:crypto";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { CLI_PACKAGE, cliArchive, cliReleaseFile } from "../platform/office-platform/packages.ts";
import { tarball } from "./managedConnectors.ts";

const source = path.join(import.meta.dirname, "../platform/office-platform", CLI_PACKAGE, "index.js");

export async function buildWorkCli(folder: string): Promise<void> {
  const program = await readFile(source, "utf8");
  // The version is read from the program itself, so that manifest and release file agree with it:
  // the line const VERSION = "1.2.0"; gives 1.2.0.
  const [, version = ""] = /^const VERSION = "([\d.]+)";$/m.exec(program) ?? [];
  const manifest = { name: CLI_PACKAGE, version, type: "module", bin: { [CLI_PACKAGE]: "dist/index.js" } };
  const archive = tarball({
    "package/package.json": JSON.stringify(manifest),
    "package/dist/index.js": program,
  });
  // The form of npm's integrity values: algorithm, dash, digest in base64. It has to be taken from
  // the very bytes that are written below, or it won't match the archive.
  const integrity = `sha512-${createHash("sha512").update(archive).digest("base64")}`;
  await mkdir(folder, { recursive: true });
  await writeFile(cliArchive(folder), archive);
  await writeFile(cliReleaseFile(folder), JSON.stringify({ version, integrity }));
}
