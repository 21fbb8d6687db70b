/*
 * Installs signed releases from a local server into a temporary home folder, then runs the shell
 * script that each one contains. `start` gives a component together with `publish`, which replaces
 * what the server offers, so a test can install one release, publish another and install again.
 * Fields of the release are overridden before it is signed, so a refusal comes from the content
 * and not from a broken signature. The tests cover sharing and repairing an installation, the
 * program's failures and the refusal of unsuitable releases.
 */
import { createHash, generateKeyPairSync, sign } from "node:crypto";
import { readdir, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { packFiles } from "../../desensitization/installer/testing/release.ts";
import { sha256Bytes } from "../../files/digests.ts";
import { serve } from "../../testing/httpServer.ts";
import { temporaryFolder } from "../../testing/temporaryFolder.ts";
import { KnowledgeCaptureComponent } from "./captureComponent.ts";
import type { CaptureReleaseSource } from "./release.ts";

const ENTRY = "app/src/cli.mjs";
const READY = `echo '{"event":"ready","protocol":1}'`;
/**
 * Begins with the signature of a ZIP file, as a .docx does.
 */
const document = Buffer.from("PK\u0003\u0004 a document");
/**
 * Has to stay on one line and free of single quotes, because a script prints it with echo '...'
 * and each line is one event.
 */
const result = JSON.stringify({
  event: "result",
  filename: "a.docx",
  bytes: document.toString("base64"),
  metadata: { contentDigest: createHash("sha256").update(document).digest("hex") },
  result: { title: "A" },
});

interface Edition {
  readonly script?: string;
  /**
   * Alters the package's files so that they no longer agree with the inventory.
   */
  readonly change?: (folder: string) => Promise<unknown>;
  /**
   * Replaces single fields of the release, such as its version or target.
   */
  readonly release?: object;
}

const { publicKey, privateKey } = generateKeyPairSync("ed25519");
const pem = publicKey.export({ type: "spki", format: "pem" }).toString();

async function start() {
  const files = new Map<string, Buffer>();
  // Keeps the path of each request, so that a test can tell how often something was downloaded.
  const requests: string[] = [];
  const origin = await serve(({ url = "" }, response) => {
    requests.push(url);
    const content = files.get(url);
    if (!content) return response.writeHead(404).end();
    return response
      .writeHead(200, { ETag: `"${sha256Bytes(content)}"`, "Content-Length": content.length })
      .end(content);
  });
  const home = await temporaryFolder();
  const source: CaptureReleaseSource = {
    url: `${origin}/{platform}.json`,
    publicKey: pem,
    clientVersion: "2.0.0",
    policy: { origin, developmentOrigin: origin },
  };

  /** A shell script stands in for the program, and really runs. */
  async function publish({ script = "", change, release }: Edition = {}): Promise<void> {
    // The entry is the first argument, so --self-test is the second. An installation only needs
    // the ready line, and the test's own script runs only when a page is captured.
    const program = `if [ "$2" = --self-test ]; then ${READY}; exit; fi\n${script}\n`;
    const { inventory, archive } = await packFiles(
      { "bin/node": `#!/bin/sh\n${program}`, [ENTRY]: "" },
      change,
    );
    files.set("/archive.tgz", archive);
    // The payload travels as a string, because the signature covers its exact bytes, and writing
    // the object out again could change them.
    const payload = JSON.stringify({
      schemaVersion: 1,
      protocol: 1,
      component: "knowledge-static-capture",
      target: `${process.platform}-${process.arch}`,
      version: "1.0.0",
      minimumClientVersion: "1.0.0",
      sequence: 1,
      expiresAt: new Date(Date.now() + 60_000).toISOString(),
      archive: { url: `${origin}/archive.tgz`, sha256: sha256Bytes(archive), bytes: archive.length },
      inventory,
      node: "bin/node",
      entry: ENTRY,
      ...release,
    });
    // Ed25519 does its own hashing, so no digest is named.
    const signature = sign(null, Buffer.from(payload), privateKey).toString("base64");
    const envelope = JSON.stringify({ algorithm: "Ed25519", payload, signature });
    files.set(`/${process.platform}.json`, Buffer.from(envelope));
  }
  return { home, source, requests, publish, component: new KnowledgeCaptureComponent(home, source) };
}

const ignore = () => undefined;
const { signal } = new AbortController();

test("a signed release is installed once for all who ask, and captures pages", async () => {
  const { home, publish, component, requests } = await start();
  // `read` fails at the end of input when the request has no line break, which `|| true` ignores.
  // The script then exits with 1 if HOME is set, so the capture succeeds only when the program
  // doesn't get the user's environment.
  await publish({
    script: `read -r line || true; [ -n "$HOME" ] && exit 1
      echo '{"event":"progress","stage":"FETCHING"}'; echo '${result}'`,
  });
  expect(await component.status()).toMatchObject({ installed: false, available: true });
  const [one, other] = await Promise.all([component.install(), component.install()]);
  expect(one).toMatchObject({ installed: true, version: "1.0.0", percent: 100, browserSupported: false });
  // The very same object, as both calls share one promise.
  expect(other).toBe(one);
  // One request for the release and one for the archive, although two callers asked.
  expect(requests).toHaveLength(2);
  // Neither the lock nor a staging folder is left behind.
  expect((await readdir(home)).toSorted()).toEqual(["current.json", "downloads", "packages"]);

  const progress = vi.fn();
  const capture = await component.current();
  const output = await capture?.("https://example.com/", signal, progress);
  expect(output).toMatchObject({ filename: "a.docx", result: { title: "A" } });
  expect(Buffer.from(output?.bytes ?? [])).toEqual(document);
  expect(progress).toHaveBeenCalledWith("FETCHING");

  const [folder = ""] = await readdir(path.join(home, "packages"));
  // One changed file is enough for the program to be no longer offered. Installing the same
  // release again is allowed, as its payload is unchanged, and it replaces the damaged directory.
  await writeFile(path.join(home, "packages", folder, ENTRY), "changed");
  expect(await component.current()).toBeUndefined();
  expect(await component.install()).toMatchObject({ installed: true });
});

// Each script passes the self-test and goes wrong only during the capture. A code that isn't
// admitted has to arrive as sourceUnavailable, without its text.
test.each<[string, string, string]>([
  ["fails with a code", `echo '{"event":"error","code":"robotsDenied"}'`, "robotsDenied"],
  ["fails with a text", `echo '{"event":"error","code":"no /home/ann"}'`, "sourceUnavailable"],
  ["prints something else", "echo hello", "sourceComponentInvalid"],
  ["ends without a result", "exit 0", "sourceUnavailable"],
  ["never ends", "sleep 1000", "sourceCancelled"],
])("a program that %s", async (_case, script, code) => {
  const { publish, component } = await start();
  await publish({ script });
  await component.install();
  const capture = await component.current();
  // Only the script that never ends needs an abort; the signal of the others never fires.
  const limit = code === "sourceCancelled" ? AbortSignal.timeout(1500) : signal;
  await expect(capture?.("https://example.com/", limit, ignore)).rejects.toThrow(code);
});

// The three cases with altered files raise the sequence to 2, because with 1 the changed payload
// would be refused before the archive is downloaded.
test.each<[string, Edition]>([
  ["for another computer", { release: { target: "plan9-mips" } }],
  ["for a later application", { release: { minimumClientVersion: "3.0.0" } }],
  ["that has expired", { release: { expiresAt: "2020-01-01" } }],
  ["that is older", { release: { sequence: 1, version: "0.9.0" } }],
  ["of the same number with other content", { release: { version: "1.0.1" } }],
  [
    "with a file that it doesn't name",
    { release: { sequence: 2 }, change: (folder) => writeFile(path.join(folder, "x"), "") },
  ],
  [
    "with a link",
    { release: { sequence: 2 }, change: (folder) => symlink("/etc/passwd", path.join(folder, "x")) },
  ],
  [
    "with a changed file",
    { release: { sequence: 2 }, change: (folder) => writeFile(path.join(folder, ENTRY), "x") },
  ],
])("a release %s is refused, and the active one stays", async (_case, edition) => {
  const { publish, component, source, home } = await start();
  await publish();
  await component.install();
  await publish(edition);
  await expect(component.install()).rejects.toThrow("sourceComponentInvalid");
  // Shows that the refused installation changed neither current.json nor the package it names.
  expect(await component.status()).toMatchObject({ installed: true, version: "1.0.0" });
  // Node can derive the public key from a private one, so the signature alone would still match.
  // The release has to be refused all the same when a private key is configured in place of the
  // public one.
  const secret = privateKey.export({ type: "pkcs8", format: "pem" }).toString();
  const careless = new KnowledgeCaptureComponent(home, { ...source, publicKey: secret });
  await expect(careless.install()).rejects.toThrow("sourceComponentInvalid");
});
