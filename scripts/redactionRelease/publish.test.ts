/*
 * Publishes four times into one output folder and reads each catalogue with the parser that the
 * desktop uses. Between the releases it changes nothing, then the engine, then a component, and
 * compares the sequence and both versions each time. The steps build on each other, since every
 * release takes its numbers from the one before.
 */
import { execFileSync } from "node:child_process";
import { appendFile, mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { parseComponentCatalog } from "../../src/host/desensitization/installer/catalog.ts";
import { dependencyNames } from "../../src/host/desensitization/installer/storage.ts";
import { temporaryFolder } from "../../src/host/testing/temporaryFolder.ts";
import { publicKeyOf, publishRelease, signingKey } from "./publish.ts";

const URL = "https://downloads.example/redaction/";
const TARGET = "linux-x64";

test("desktops accept a release, and a version never stands for two contents", async () => {
  const folder = await temporaryFolder();
  const components = path.join(folder, "components");
  // Each component holds its own name as content, so their inventories differ.
  for (const name of dependencyNames) {
    await mkdir(path.join(components, name, "data"), { recursive: true });
    await writeFile(path.join(components, name, "data/file"), name);
  }
  // Empty folders are enough: the publisher takes the versions from their names.
  for (const name of [
    "jieba-0.42.1.egg-info",
    "numpy-1.24.2.egg-info",
    "Pillow-9.4.0.dist-info",
    "PyMuPDF-1.21.1.egg-info",
  ]) {
    await mkdir(path.join(components, "python", name));
  }
  const engine = path.join(folder, "engine");
  await mkdir(path.join(engine, "src/desensitization_engine"), { recursive: true });
  await writeFile(path.join(engine, "cli.py"), "");
  // The publisher reads the engine's first version from this line.
  await writeFile(path.join(engine, "src/desensitization_engine/__init__.py"), 'VERSION = "1.2.0"\n');

  const key = await signingKey(path.join(folder, "keys/key.pem"));
  const output = path.join(folder, "release");
  const options = { components, engine, output, key, interpreter: "data/file", target: TARGET, url: URL };
  const publish = async () => {
    await publishRelease(options);
    const envelope: unknown = JSON.parse(await readFile(path.join(output, TARGET, "catalog.json"), "utf8"));
    return parseComponentCatalog(envelope, { url: URL, publicKey: publicKeyOf(key) }, {}, "0.1.0", TARGET);
  };
  const versions = ({
    sequence,
    dependencies,
    engine: { manifest },
  }: Awaited<ReturnType<typeof publish>>) => [sequence, dependencies.version, manifest.version];

  const first = await publish();
  expect(versions(first)).toEqual([1, "1.0.0", "1.2.0"]);
  // The address ends in the archive's file name, which is also its name on disk.
  const archive = path.join(output, TARGET, path.basename(first.engine.archive.url));
  const listed = execFileSync("tar", ["-tzf", archive], { encoding: "utf8" }).trim().split("\n");
  const files = listed.filter((name) => !name.endsWith("/")).sort();
  // The inventory can't list `engine.json`, because that file contains the inventory.
  expect(files).toEqual([...Object.keys(first.engine.manifest.inventory), "engine.json"].sort());

  // Equal content keeps both versions, and only the sequence rises.
  expect(versions(await publish())).toEqual([2, "1.0.0", "1.2.0"]);
  await appendFile(path.join(engine, "cli.py"), "# changed");
  // The engine alone changed, so the dependencies stay at 1.0.0.
  expect(versions(await publish())).toEqual([3, "1.0.0", "1.2.1"]);
  await appendFile(path.join(components, "fonts/data/file"), "changed");
  // Now it's the other way round: the dependencies move on and the engine keeps 1.2.1.
  expect(versions(await publish())).toEqual([4, "1.0.1", "1.2.1"]);
});
