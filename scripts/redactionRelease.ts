/**
 * Builds a release of the redaction engine with its signed catalogue, which the control plane serves.
 *
 *     npm run node -- scripts/redactionRelease.ts [--output FOLDER] [--url ADDRESS] [--key FILE]
 *       [--components FOLDER --target TARGET --interpreter PATH]
 *
 * On Debian it collects what the engine runs on by itself; for other systems it takes folders that hold it.
 */
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { parseArgs } from "node:util";
import { collectDebianComponents, INTERPRETER } from "./redactionRelease/debianComponents.ts";
import { publicKeyOf, publishRelease, signingKey } from "./redactionRelease/publish.ts";
import { runtimeImportModules } from "../src/host/desensitization/engine/runtimeProbe.ts";
import { localControlPlaneFolder } from "./controlPlane.mjs";

const { values } = parseArgs({
  options: {
    output: { type: "string" },
    url: { type: "string" },
    key: { type: "string" },
    components: { type: "string" },
    target: { type: "string", default: `${process.platform}-${process.arch}` },
    interpreter: { type: "string", default: INTERPRETER },
  },
});

const controlPlane = localControlPlaneFolder();
const output = values.output ?? path.join(controlPlane, "redaction-release");
const key = await signingKey(values.key ?? path.join(`${output}-key.pem`));
const engine = path.join(import.meta.dirname, "../platform/redaction-engine/engine");

async function localAddress(): Promise<string> {
  const port = await readFile(path.join(controlPlane, "port"), "utf8").catch(() => "8080");
  return `http://127.0.0.1:${port}/v1/desensitization/release/`;
}

const work = await mkdtemp(path.join(tmpdir(), "redaction-release-"));
try {
  if (!values.components) await collectDebianComponents(work, engine, runtimeImportModules);
  const versions = await publishRelease({
    components: values.components ?? work,
    engine,
    interpreter: values.interpreter,
    target: values.target,
    output,
    url: values.url ?? (await localAddress()),
    key,
  });
  await writeFile(path.join(output, "public-key.pem"), publicKeyOf(key));
  console.log(
    `Engine ${versions.engine} with dependencies ${versions.dependencies} for ${values.target} is in ${output}.`,
  );
} finally {
  await rm(work, { recursive: true, force: true });
}
