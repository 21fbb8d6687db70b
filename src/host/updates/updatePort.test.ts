/*
 * Tests the update port against real local HTTP servers and real files in temporary folders. The
 * tests follow an update from the manifest's address through the strict reading of the manifest
 * and the download to the checks before an installation. Several of them replace the server's
 * answer while it runs, to break a transfer and see what stays on disk. The application path
 * doesn't exist, so an installation that passes the earlier checks ends with
 * UPDATE_APPLICATION_PATH_INVALID instead of replacing anything.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, readdir, readFile, stat, writeFile } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { setTimeout as delay } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import type { UpdateManifest } from "../../main/updates/manifest.ts";
import { serve } from "../testing/httpServer.ts";
import { temporaryFolder } from "../testing/temporaryFolder.ts";
import { removeOldInstallers } from "./cache.ts";
import { downloadUpdateInstaller, type UpdateDownloadFailure } from "./download.ts";
import { startReleaseServer } from "./testing/releaseServer.ts";
import { manifestRequestUrl, ShellUpdatePort } from "./updatePort.ts";

type PortOptions = ConstructorParameters<typeof ShellUpdatePort>[0];

/**
 * Gives a port with a cache folder of its own and collects what it reports. The changes are spread
 * last and so win over the defaults; passing another port's cacheRoot makes the two share a cache.
 */
async function connect(server: { readonly manifestUrl: string }, changes: Partial<PortOptions> = {}) {
  const cacheRoot = path.join(await temporaryFolder(), "updates");
  const failures: UpdateDownloadFailure[] = [];
  const progress: number[] = [];
  const port = new ShellUpdatePort({
    allowInsecureHttp: false,
    applicationPath: "/nowhere",
    architecture: "arm64",
    cacheRoot,
    currentVersion: "1.0.0",
    expectedVariant: "development",
    installAttemptId: () => undefined,
    manifestUrl: server.manifestUrl,
    onDownloadFailure: (failure) => void failures.push(failure),
    platform: "darwin",
    scheduleQuit: vi.fn(),
    verifySharedCli: false,
    ...changes,
  });
  // Without a manifest this fetches one first, which adds a request to the server's record.
  async function download(manifest?: UpdateManifest) {
    return port.download(
      manifest ?? (await port.fetchManifest("stable")),
      (each) => void progress.push(each),
    );
  }
  return { port, cacheRoot, failures, progress, download, files: () => readdir(cacheRoot) };
}

test("the manifest's address names the request, unless it is a file's own", () => {
  const request = {
    currentVersion: "1.0.0",
    platform: "win32",
    architecture: "x64",
    allowInsecureHttp: false,
  } as const;
  const address = (manifestUrl: string, allowInsecureHttp = false) =>
    manifestRequestUrl("beta", { ...request, manifestUrl, allowInsecureHttp }).href;
  const query = "platform=win32&architecture=x64&currentVersion=1.0.0&manifestSchemaVersion=2";
  // The address already names a channel. The requested one replaces it instead of being added a
  // second time.
  expect(address("https://a.example/m?channel=stable")).toBe(`https://a.example/m?channel=beta&${query}`);
  expect(address("https://a.example/{channel}")).toBe(`https://a.example/beta?channel=beta&${query}`);
  // With the platform and architecture in the path as well, the address comes out without a query,
  // unlike the one above that has only the channel.
  const file = "https://a.example/{channel}/{platform}-{architecture}.json";
  expect(address(file)).toBe("https://a.example/beta/win32-x64.json");
  expect(address("http://intranet.example/m", true)).toContain("http://intranet.example/m?");
  // In turn: plain HTTP without permission, another protocol, credentials in the address, and a
  // fragment.
  for (const denied of [
    "http://intranet.example/m",
    "ftp://a.example",
    "https://u:p@a.example",
    "https://a/#x",
  ]) {
    expect(() => address(denied), denied).toThrow("UPDATE_MANIFEST_URL_DENIED");
  }
});

/**
 * A summary of 4000 characters is still accepted; the table below refuses one of 4001.
 */
const text = { title: "New", summary: "a".repeat(4000), details: "b" };
/**
 * Exactly these four languages are accepted: one more is refused, and so is one less.
 */
const locales = { "zh-CN": text, "en-US": text, "ja-JP": text, "ko-KR": text };

// Each row is laid over a valid manifest, so it alone decides the outcome. A value of undefined
// disappears when the manifest is written as JSON, which makes those rows tests of a missing key.
test.each<[manifest: object, accepted: boolean]>([
  [{ latestReleaseNotes: { version: "9.0.0", locales } }, true],
  [{ latestReleaseNotes: { version: "9.0.0", locales: { ...locales, "fr-FR": text } } }, false],
  [{ latestReleaseNotes: { version: "9.0.0", locales: { ...locales, "ko-KR": undefined } } }, false],
  [
    {
      latestReleaseNotes: {
        version: "9.0.0",
        locales: { ...locales, "ko-KR": { ...text, summary: "a".repeat(4001) } },
      },
    },
    false,
  ],
  [{ notes: "" }, false],
  [{ size: "12" }, false],
  [{ variant: "production" }, false],
  [{ variant: undefined }, false],
  [{ assetUrl: "http://releases.example/app.dmg" }, false],
])("a manifest is read strictly (%#)", async (manifest, accepted) => {
  const { port } = await connect(await startReleaseServer({ manifest }));
  const fetched = port.fetchManifest("stable");
  if (accepted) expect(await fetched).toMatchObject(manifest);
  else await expect(fetched).rejects.toThrow("UPDATE_MANIFEST_INVALID");
});

test("an endless manifest is given up", async () => {
  async function* spaces() {
    for (;;) yield " ".repeat(100_000);
  }
  // The pipeline rejects once the client closes the connection. That is the expected end here, so
  // the rejection is swallowed.
  const endless = await serve((_request, response) => pipeline(spaces(), response).catch(() => undefined));
  const { port } = await connect({ manifestUrl: `${endless}/manifest` });
  await expect(port.fetchManifest("stable")).rejects.toThrow("UPDATE_MANIFEST_INVALID");
});

test("a finished download replaces older ones, and is checked again when it is installed", async () => {
  const { port, cacheRoot, download, files } = await connect(await startReleaseServer());
  const earlier = await startReleaseServer({ version: "8.0.0" });
  // Shares the cache folder, so that the installer of 8.0.0 lies there before 9.0.0 is downloaded.
  const { port: earlierPort } = await connect(earlier, { cacheRoot });
  await earlierPort.download(await earlierPort.fetchManifest("stable"), () => undefined);
  const { file } = await download();
  expect(await files()).toEqual(["9.0.0-darwin-arm64.dmg"]);
  // The untouched file gets as far as the application path. After the change below the error is
  // the hash instead, which shows that the content is checked before the path.
  await expect(port.install(file, "9.0.0")).rejects.toThrow("UPDATE_APPLICATION_PATH_INVALID");
  await writeFile(file, "changed");
  await expect(port.install(file, "9.0.0")).rejects.toThrow("UPDATE_HASH_MISMATCH");
});

test("no redirect is followed, neither for the manifest nor for the installer", async () => {
  // Only there to notice a followed redirect: its list of requests has to stay empty.
  const target = await startReleaseServer();
  const redirect = (_request: unknown, response: ServerResponse) =>
    response.writeHead(302, { Location: `${target.url}/app.dmg` }).end();
  const server = await startReleaseServer({ respond: redirect });
  const { download, port, failures } = await connect(server);
  const manifest = await port.fetchManifest("stable");
  await expect(download(manifest)).rejects.toThrow("UPDATE_DOWNLOAD_FAILED");
  expect(failures).toMatchObject([{ stage: "request", downloadedBytes: 0, timedOut: false }]);
  // The failure report must not reveal the server's address.
  expect(JSON.stringify(failures)).not.toContain("127.0.0.1");
  // This path begins with "/app", so the release server answers it with the redirect and not with
  // a manifest.
  const redirected = await connect({ manifestUrl: `${server.url}/app-manifest` });
  await expect(redirected.port.fetchManifest("stable")).rejects.toThrow("UPDATE_MANIFEST_FETCH_FAILED");
  expect(target.requests).toEqual([]);
});

test("a verified installer is used again, and a changed one is fetched anew", async () => {
  const server = await startReleaseServer();
  const { download, progress, files } = await connect(server);
  const { file } = await download();
  expect(progress.at(0)).toBe(0);
  expect(progress.slice(-1)).toEqual([100]);
  // No value is reported twice.
  expect(new Set(progress).size).toBe(progress.length);
  expect(await files()).toEqual(["9.0.0-darwin-arm64.dmg"]);

  // Each download also fetches the manifest, so only requests for the installer count as
  // transfers.
  const transfers = () => server.requests.filter(({ url }) => url.startsWith("/app")).length;
  await download();
  expect(transfers()).toBe(1);
  // The same length with other bytes: the size can't give the change away, only the hash can.
  await writeFile(file, Buffer.alloc(server.installer.length));
  await download();
  expect(transfers()).toBe(2);
  expect((await readFile(file)).equals(server.installer)).toBe(true);
});

// The last column says whether the partial file and its JSON companion stay. Only a broken
// connection leaves bytes worth continuing from; the other answers are wrong in themselves, and
// nothing of them is kept.
test.each<
  [
    what: string,
    respond: (response: ServerResponse, installer: Buffer) => unknown,
    code: string,
    keeps: boolean,
  ]
>([
  [
    "shorter",
    (response, { length }) => response.end(Buffer.alloc(length - 1)),
    "UPDATE_DOWNLOAD_INCOMPLETE",
    false,
  ],
  [
    "longer",
    (response, { length }) => response.writeHead(200).write(Buffer.alloc(length + 1), () => response.end()),
    "UPDATE_FILE_TOO_LARGE",
    false,
  ],
  ["another", (response, { length }) => response.end(Buffer.alloc(length)), "UPDATE_HASH_MISMATCH", false],
  [
    "compressed",
    (response) => response.setHeader("Content-Encoding", "gzip").end("x"),
    "UPDATE_DOWNLOAD_FAILED",
    false,
  ],
  [
    "cut off",
    (response, installer) =>
      response
        .writeHead(200, { "Content-Length": installer.length })
        .write(installer.subarray(0, 1000), () => response.socket?.end()),
    "UPDATE_DOWNLOAD_FAILED",
    true,
  ],
])("a file that is %s is refused", async (_what, respond, code, keeps) => {
  const server = await startReleaseServer();
  // Set after the start, because the answers are built from the installer that the server has
  // made.
  server.state.respond = (_request, response) => respond(response, server.installer);
  const { download, files } = await connect(server);
  await expect(download()).rejects.toThrow(code);
  const partial = "9.0.0-darwin-arm64.dmg.part";
  expect(await files()).toEqual(keeps ? [partial, `${partial}.json`] : []);
});

test("a silent server is given up, and only the reason says so", async () => {
  // The manifest is still served; only the request for the installer is never answered.
  const server = await startReleaseServer({ respond: () => undefined });
  const { port, cacheRoot } = await connect(server);
  const onFailure = vi.fn();
  const manifest = await port.fetchManifest("stable");
  await expect(
    downloadUpdateInstaller(manifest, path.join(cacheRoot, "a.dmg"), {
      // Called directly to set an idle limit of 50 ms. The caller sees the general code, and the
      // timeout appears only in the failure report.
      onProgress: () => undefined,
      onFailure,
      idleTimeoutMs: 50,
    }),
  ).rejects.toThrow("UPDATE_DOWNLOAD_FAILED");
  expect(onFailure.mock.calls[0]).toMatchObject([
    { causeCode: "UPDATE_DOWNLOAD_IDLE_TIMEOUT", timedOut: true, stage: "request" },
  ]);
});

test("a download that is cut at 50 points goes on each time from the bytes on disk", async () => {
  const server = await startReleaseServer();
  const cuts = 50;
  // 300,000 bytes in 51 pieces, rounded up, makes 5883 each. Fifty pieces cover 294,150 bytes, so
  // the 51st answer brings the remaining 5850 and completes the file.
  const piece = Math.ceil(server.installer.length / (cuts + 1));
  const { download, cacheRoot } = await connect(server);
  const partial = path.join(cacheRoot, "9.0.0-darwin-arm64.dmg.part");
  server.state.respond = async ({ headers }, response) => {
    const { length } = server.installer;
    const start = Number(/\d+/.exec(headers.range ?? "")?.[0] ?? 0);
    const end = Math.min(length, start + piece);
    // The announced length is that of everything still to come, so closing after one piece counts
    // as a broken transfer.
    response.writeHead(start ? 206 : 200, {
      "Content-Length": length - start,
      ...(start && { "Content-Range": `bytes ${start}-${length - 1}/${length}` }),
    });
    response.write(server.installer.subarray(start, end));
    // The announced length has been reached, so the client is done without an explicit end.
    if (end === length) return;
    // The connection is cut only when the piece is on disk. Otherwise bytes still on their way
    // could be lost, and the next request wouldn't start at the planned point.
    await vi.waitFor(async () => expect((await stat(partial)).size).toBe(end), { interval: 1 });
    response.destroy();
  };
  let failures = 0;
  let kept = 0;
  // The bound ends the loop if a download never succeeds; the count below then fails.
  while (failures <= cuts) {
    const result = await download().catch(() => undefined);
    if (result) break;
    failures += 1;
    const { size } = await stat(partial);
    // Each attempt has to add to the partial file. One that began again from zero would get only
    // one piece and not grow past the last size.
    expect(size).toBeGreaterThan(kept);
    kept = size;
  }
  expect(failures).toBe(cuts);
  const ranges = server.requests.filter(({ range }) => range !== undefined);
  // The first request has no range, and each of the 50 after it has one.
  expect(ranges.length).toBe(cuts);
});

test("a killed download goes on from the bytes on disk", async () => {
  const server = await startReleaseServer({ installer: Buffer.alloc(4_000_000, "corvane ") });
  // No answer has been set yet, so putting this value back later returns the server to its own
  // handling of ranges.
  const serveWhole = server.state.respond;
  server.state.respond = async (_request, response) => {
    response.writeHead(200, { "Content-Length": server.installer.length });
    // Sends at most half of the installer in small steps and never ends the answer, so the child
    // can't finish before it is killed.
    for (let sent = 0; !response.destroyed && sent < 2_000_000; sent += 100_000) {
      response.write(server.installer.subarray(sent, sent + 100_000));
      await delay(1);
    }
  };
  const { port, cacheRoot, download } = await connect(server);
  const manifest = await port.fetchManifest("stable");
  // Has to be the name the port itself uses, or the port wouldn't find the child's partial file.
  const file = path.join(cacheRoot, "9.0.0-darwin-arm64.dmg");
  const script = `const { downloadUpdateInstaller } = await import(${JSON.stringify(new URL("download.ts", import.meta.url))});
    await downloadUpdateInstaller(${JSON.stringify(manifest)}, ${JSON.stringify(file)}, { onProgress: () => undefined });`;
  // A process of its own, because SIGKILL gives it no chance to tidy up or write anything more.
  const child = spawn(process.execPath, ["--input-type=module", "-e", script], { stdio: "ignore" });
  await vi.waitFor(async () => expect((await stat(`${file}.part`)).size).toBeGreaterThan(1_000_000), 60_000);
  child.kill("SIGKILL");
  // The size is read only after the exit, when the child can no longer add to the file.
  await once(child, "exit");
  const { size } = await stat(`${file}.part`);
  server.state.respond = serveWhole;
  await download(manifest);
  // The manifest was passed in, so the last request is the one for the installer.
  expect(server.requests.at(-1)?.range).toBe(`bytes=${size}-`);
});

test("only an installer of the cache is installed, and only where that is possible", async () => {
  const { port, cacheRoot } = await connect({ manifestUrl: "" });
  // Creates the cache folder too, which connect leaves to its users.
  await mkdir(path.join(cacheRoot, "below"), { recursive: true });
  for (const name of ["below/a.dmg", "../a.dmg", "a.dmg", "a.exe"]) {
    await writeFile(path.join(cacheRoot, name), "");
  }
  // A file below or beside the cache folder is refused for its place, and the .exe because the
  // port runs as darwin. Only a.dmg gets as far as the application path.
  for (const [name, code] of [
    ["below/a.dmg", "UPDATE_FILE_INVALID"],
    ["../a.dmg", "UPDATE_FILE_INVALID"],
    ["a.exe", "UPDATE_INSTALL_PLATFORM_UNSUPPORTED"],
    ["a.dmg", "UPDATE_APPLICATION_PATH_INVALID"],
  ] as const) {
    await expect(port.install(path.join(cacheRoot, name), "2.0.0"), name).rejects.toThrow(code);
  }
  await expect(port.fetchManifest("stable")).rejects.toThrow("UPDATE_MANIFEST_URL_REQUIRED");
});

test("old installers go, newer ones and other files stay", async () => {
  const folder = await temporaryFolder();
  const system = { platform: "darwin", architecture: "arm64" } as const;
  // The limit is 2.0.0, and that version itself goes. A release candidate of 2.1.0 counts as newer
  // and keeps even its partial file, while the companion file of 1.9.9-beta.2 is removed.
  const kept = ["2.1.0-rc.1-darwin-arm64.dmg.part", "install-preparation.jsonl", "preferences.json"];
  const old = ["2.0.0-darwin-arm64.dmg", "1.9.9-beta.2-darwin-arm64.dmg.part.json"];
  for (const name of [...kept, ...old]) await writeFile(path.join(folder, name), "");
  await removeOldInstallers(folder, "2.0.0", system);
  expect(await readdir(folder)).toEqual(kept);
});
