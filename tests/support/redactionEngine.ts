/*
 * Turns a packed release of the redaction engine into an installation on disk, and builds requests
 * for it. The catalog beside the archives says which components there are; each is unpacked into a
 * folder of its own, and a resources file maps their names to those folders. Everything lies in
 * one temporary folder, so the installation's paths hold only until it is disposed.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempDisposableSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { ComponentCatalog } from "../../src/host/desensitization/installer/catalog.ts";
import { desktopTarget } from "../../src/host/desensitization/installer/records.ts";
import type { ComponentInstallation } from "../../src/main/desensitization/installer.ts";

/**
 * Unpacks the release in `CORVANE_REDACTION_RELEASE` into a folder that goes with it, or builds one first,
 * which takes a minute or two and needs Debian's packages.
 */
export function unpackRedactionEngine(): { installation: ComponentInstallation } & Disposable {
  const folder = mkdtempDisposableSync(path.join(tmpdir(), "corvane-engine-"));
  const inFolder = (...names: string[]) => path.join(folder.path, ...names);
  const given = process.env["CORVANE_REDACTION_RELEASE"];
  // A given release is read where it lies and outlives the disposal. One built here goes into the
  // temporary folder and is removed with it.
  const release = given ?? inFolder("release");
  if (!given) {
    const script = path.join(import.meta.dirname, "../../scripts/redactionRelease.ts");
    execFileSync(process.execPath, [script, "--output", release, "--url", "http://127.0.0.1/"]);
  }
  const files = path.join(release, desktopTarget);
  // The payload is a string that holds JSON itself, so the catalog is parsed twice.
  const { payload } = JSON.parse(readFileSync(path.join(files, "catalog.json"), "utf8")) as {
    payload: string;
  };
  const { dependencies, engine } = JSON.parse(payload) as ComponentCatalog;
  // Only the last part of the URL counts: an archive whose URL ends in `/python.tar.gz` is read
  // from that name beside the catalog, and nothing is downloaded.
  const unpack = (name: string, url = "") => {
    // Throws if the folder exists, so no component may be called `engine`, the name used for the
    // engine below.
    mkdirSync(inFolder(name));
    execFileSync("tar", ["-xzpf", path.join(files, path.basename(url)), "-C", inFolder(name)]);
    return inFolder(name);
  };
  const components = Object.entries(dependencies.release.components).map(([name, component]) => [
    name,
    unpack(name, component.archive.url),
  ]);
  writeFileSync(inFolder("resources.json"), JSON.stringify(Object.fromEntries(components)));
  // The interpreter's path is relative to the component named `python`, so this works only after
  // the components are unpacked.
  const python = inFolder("python", dependencies.release.python);
  // Stops here with a clear message, rather than at the first attempt to run the engine.
  if (!existsSync(python)) throw new Error("The release has no interpreter.");
  return {
    installation: {
      directory: unpack("engine", engine.archive.url),
      python,
      resources: inFolder("resources.json"),
      version: engine.manifest.version,
      identity: engine.manifest.id,
      temporary: inFolder("t"),
      diagnostic: inFolder("engine.error.log"),
    },
    [Symbol.dispose]: () => folder.remove(),
  };
}

/** A request for files in one folder; the copies get the names in `outputs`. */
export function redactionRequest(
  files: readonly { input: string; output: string }[],
  more: object = {},
): object {
  // One list feeds both the policy and the labels, so a type added here gets a strategy and a
  // label together. The labels have `custom` besides.
  const types = "person phone idCard bankCard amount email address ip organization".split(" ");
  // Fields in `more` replace whole top-level fields: passing a `policy` drops the one below
  // entirely instead of merging with it. An input of `/in/a.docx` gets the file name `a.docx`.
  return {
    files: files.map((file) => ({ ...file, fileName: path.basename(file.input) })),
    policy: {
      enabled: true,
      strategy: "consistent",
      types: Object.fromEntries(types.map((type) => [type, "consistent"])),
      ocrEnabled: true,
      version: 1,
    },
    rules: [],
    labels: Object.fromEntries([...types, "custom"].map((type) => [type, type])),
    messages: { formulaUnavailable: "-" },
    consistencyKey: "ab".repeat(32),
    consistencyState: [],
    ...more,
  };
}
