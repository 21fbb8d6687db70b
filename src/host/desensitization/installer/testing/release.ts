/*
 * Builds small releases that can really be installed and serves them over HTTP for tests. An
 * Edition says what differs from the defaults; the resulting files are written to a temporary
 * folder, packed with tar and published in memory under names that contain their content id.
 * publishCatalog signs a catalog that joins a schema 4 release with a separate engine package,
 * while publishManifest offers a schema 3 release with the engine among its components. A test
 * publishes first and then creates an installer from options, which hold the matching URLs and
 * public key.
 */
import { generateKeyPairSync, sign } from "node:crypto";
import { chmod, mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { sha256Bytes } from "../../../files/digests.ts";
import { executeFile } from "../../../processes/programs.ts";
import { serve, type RequestHandler } from "../../../testing/httpServer.ts";
import { temporaryFolder } from "../../../testing/temporaryFolder.ts";
import type { ComponentCatalog } from "../catalog.ts";
import type { InstallerOptions } from "../context.ts";
import {
  compactJson,
  contentHash,
  desktopTarget,
  type ComponentInventory,
  type ComponentRelease,
  type EngineManifest,
  type ReleaseComponent,
} from "../records.ts";
import { componentNames, dependencyNames, type ComponentName } from "../storage.ts";

type Files = Readonly<Record<string, string>>;

const runtimeRequirements = { python: "3.11", resourceProtocol: 1, packages: { jieba: "0.42.1" } } as const;
/**
 * Goes into both the schema 4 release and the engine manifest, because requireCompatible refuses
 * an engine whose value differs from that of the release.
 */
const runtimeCompatibility = contentHash(compactJson(runtimeRequirements));
/**
 * Is 365 days of 86,400,000 ms after the module loads, and the same for the releases and the
 * catalog.
 */
const expiresAt = new Date(Date.now() + 365 * 86_400_000).toISOString();

const answer = (members: string) => `echo '{"event":"result","ok":true,"protocolVersion":2,${members}}'\n`;
/** Is called with two options, then either "-c" and the runtime probe or the engine's program. */
const interpreter = `#!/bin/sh\nif [ "$3" != -c ]; then exec sh "$3"; fi\n${answer('"verified":true')}`;

/** Shell scripts stand in for the interpreter and the engine, and really run. */
const engineFiles = (version: string, isWorking: boolean): Files => ({
  "cli.py": answer(`"verified":${isWorking},"artifactProtocolVersion":1,"version":"${version}"`),
  "src/desensitization_engine/__init__.py": "",
});
const componentFiles = (name: ComponentName, content: string): Files => ({
  ...(name === "python" && { "bin/python": interpreter }),
  [`${name}/模型.txt`]: content,
});

/**
 * Holds promises rather than results, so that concurrent calls with equal files share one run of
 * tar.
 */
const packed = new Map<string, ReturnType<typeof packFiles>>();

/** Editions have most of their content in common. */
function pack(files: Files, change?: (folder: string) => Promise<unknown>) {
  // A changed folder bypasses the map in both directions: it must not get an unchanged archive,
  // nor leave its own for later editions.
  const key = compactJson(files);
  const known = change ? undefined : packed.get(key);
  const result = known ?? packFiles(files, change);
  if (!change) packed.set(key, result);
  return result;
}

export async function packFiles(files: Files, change?: (folder: string) => Promise<unknown>) {
  const folder = await temporaryFolder();
  const root = path.join(folder, "files");
  const inventory: Record<string, { sha256: string; bytes: number; mode: number }> = {};
  for (const [name, content] of Object.entries(files)) {
    const mode = name.startsWith("bin/") ? 0o755 : 0o644;
    await mkdir(path.dirname(path.join(root, name)), { recursive: true });
    await writeFile(path.join(root, name), content);
    // Sets the mode exactly, since the mode of a newly created file depends on the umask of the
    // process.
    await chmod(path.join(root, name), mode);
    // Describes the content as given, before change runs, so a change can make the archive
    // disagree with its inventory.
    inventory[name] = { sha256: sha256Bytes(content), bytes: Buffer.byteLength(content), mode };
  }
  await change?.(root);
  const archive = path.join(folder, "archive.tgz");
  // Naming the top-level entries instead of "." keeps a "./" prefix out of the archive's names.
  await executeFile("tar", ["-czf", archive, "-C", root, ...(await readdir(root))]);
  return { inventory, archive: await readFile(archive) };
}

const sizeOf = (inventory: ComponentInventory) =>
  Object.values(inventory).reduce((sum, { bytes }) => sum + bytes, 0);

export interface Edition {
  readonly sequence?: number;
  readonly dependencies?: string;
  readonly engine?: string;
  readonly isWorking?: boolean;
  /** By component. */
  readonly contents?: Readonly<Partial<Record<ComponentName, string>>>;
  /** Changes a component's files after its inventory is made. */
  readonly change?: Readonly<Partial<Record<ComponentName, (folder: string) => Promise<unknown>>>>;
  readonly catalog?: Readonly<Record<string, unknown>>;
}

/** Serves releases of the engine until the test ends. */
export async function startEngineServer() {
  const files = new Map<string, Buffer>();
  const requests: string[] = [];
  // A test can set respond at any time, as it is looked up again for each request.
  const state: { respond?: RequestHandler | undefined } = {};
  const origin = await serve((request, response) => {
    const { url = "", headers } = request;
    requests.push(url);
    // A truthy result means that respond has taken over the request; otherwise the published files
    // are served.
    if (state.respond?.(request, response)) return undefined;
    const content = files.get(url);
    if (!content) return response.writeHead(404).end();
    // Takes only an open-ended range, as a resumed download sends. For "bytes=100-" and 250 bytes
    // of content, start is 100, the status 206, the range "bytes 100-249/250" and the length 150.
    // Without such a header start is 0 and the whole content goes out with 200.
    const start = Number(/^bytes=(\d+)-$/.exec(headers.range ?? "")?.[1] ?? 0);
    const range = { "Content-Range": `bytes ${start}-${content.length - 1}/${content.length}` };
    response.writeHead(start > 0 ? 206 : 200, {
      ETag: `"${sha256Bytes(content)}"`,
      "Content-Length": content.length - start,
      ...(start > 0 && range),
    });
    return response.end(content.subarray(start));
  });
  const { publicKey, privateKey } = generateKeyPairSync("ed25519");

  // Publishing a name again replaces its content, which is how a later catalog takes the place of
  // the one before.
  function publish(name: string, content: Buffer) {
    files.set(`/${name}`, content);
    return { url: `${origin}/${name}`, sha256: sha256Bytes(content), bytes: content.length };
  }

  async function component(
    name: ComponentName,
    content: Files,
    { change }: Edition,
  ): Promise<ReleaseComponent> {
    const { inventory, archive } = await pack(content, change?.[name]);
    const text = Buffer.from(compactJson(inventory));
    // The id depends on the inventory alone, so equal files get the same id and URLs in different
    // editions, while an archive altered by change keeps the id of the unaltered files.
    const id = sha256Bytes(text);
    return {
      id,
      target: name === "fonts" ? "all" : desktopTarget,
      installedBytes: sizeOf(inventory),
      archive: publish(`${name}-${id}.tgz`, archive),
      inventory: publish(`${name}-${id}.json`, text),
    };
  }

  /** All components in one release, or the dependencies alone. */
  async function release(edition: Edition, schemaVersion: 3 | 4): Promise<ComponentRelease> {
    const { sequence = 1, engine = "0.5.7", isWorking = true, contents = {} } = edition;
    const components: Partial<Record<ComponentName, ReleaseComponent>> = {};
    for (const name of schemaVersion === 4 ? dependencyNames : componentNames) {
      // Without contents a component's file holds the component's own name; giving other text
      // changes its inventory and thereby its id.
      const own =
        name === "engine" ? engineFiles(engine, isWorking) : componentFiles(name, contents[name] ?? name);
      components[name] = await component(name, own, edition);
    }
    return {
      schemaVersion,
      version: engine,
      target: desktopTarget,
      sequence,
      expiresAt,
      protocolVersion: 2,
      artifactProtocolVersion: 1,
      python: "bin/python",
      components,
      ...(schemaVersion === 4 && { runtimeCompatibility }),
    };
  }

  async function enginePackage({ engine: version = "0.5.7", isWorking = true, change }: Edition) {
    const own = engineFiles(version, isWorking);
    // This pack supplies only the inventory. The manifest contains that inventory, so engine.json
    // cannot be listed in it and is added to a second pack, the one that is published and that
    // change applies to.
    const { inventory } = await pack(own);
    const manifest: EngineManifest = {
      schemaVersion: 1,
      id: contentHash(compactJson(inventory)),
      version,
      targets: [desktopTarget as "linux-x64"],
      protocolVersion: 2,
      artifactProtocolVersion: 1,
      runtimeCompatibility,
      runtimeRequirements,
      inventory,
      installedBytes: sizeOf(inventory),
    };
    const { archive } = await pack({ ...own, "engine.json": compactJson(manifest) }, change?.engine);
    return { manifest, archive: publish(`engine-${manifest.id}.tgz`, archive) };
  }

  return {
    origin,
    requests,
    state,
    /** Publishes the signed catalog, and changes to its envelope. */
    async publishCatalog(edition: Edition = {}, envelope: object = {}): Promise<ComponentCatalog> {
      const { sequence = 1, dependencies: version = "1.0.0" } = edition;
      const catalog = {
        schemaVersion: 1,
        sequence,
        target: desktopTarget,
        expiresAt,
        minimumClientVersion: "0.1.0",
        dependencies: { version, release: await release(edition, 4) },
        engine: await enginePackage(edition),
        ...edition.catalog,
      } as const;
      const payload = compactJson(catalog);
      // Ed25519 takes no separate digest algorithm, hence the null.
      const signature = sign(null, Buffer.from(payload), privateKey).toString("base64");
      // The envelope is spread last and after signing, so it can replace the payload or the
      // signature without the two being matched again.
      const content = { algorithm: "Ed25519", payload, signature, ...envelope };
      publish("catalog.json", Buffer.from(compactJson(content)));
      return catalog;
    },
    async publishManifest(edition: Edition = {}): Promise<void> {
      publish("release.json", Buffer.from(compactJson(await release(edition, 3))));
    },
    options: (home: string): InstallerOptions => ({
      home,
      policy: { origin, developmentOrigin: origin },
      manifestUrl: `${origin}/release.json`,
      catalogSource: {
        url: `${origin}/catalog.json`,
        publicKey: publicKey.export({ type: "spki", format: "pem" }).toString(),
      },
      diagnosticMetadata: { clientVersion: "0.1.0", channel: "development" },
    }),
  };
}
