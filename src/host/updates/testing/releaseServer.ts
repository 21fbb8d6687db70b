/*
 * Serves a made-up release over HTTP for the update tests. Paths that begin with "/app" get the
 * installer's bytes, and every other path gets the manifest. Each request is recorded before it is
 * answered, so tests can count transfers and look at ranges.
 */
import { randomBytes } from "node:crypto";
import { sha256Bytes } from "../../files/digests.ts";
import { serve, type RequestHandler } from "../../testing/httpServer.ts";

interface Release {
  readonly version?: string;
  readonly installer?: Buffer;
  /** Changes to the manifest. */
  readonly manifest?: object;
  /** Answers instead for the installer. */
  readonly respond?: RequestHandler;
}

/** Publishes one release until the test ends: a manifest for every request, and its installer with ranges. */
export async function startReleaseServer(release: Release = {}) {
  const { version = "9.0.0", installer = randomBytes(300_000) } = release;
  const requests: { readonly url: string; readonly range: string | undefined }[] = [];
  // Read anew at each request, so a test can change the answers while the server runs.
  const state = { manifest: release.manifest ?? {}, respond: release.respond };
  const url = await serve((request, response) => {
    const { range } = request.headers;
    requests.push({ url: request.url ?? "", range });
    if (!request.url?.startsWith("/app")) {
      return response.end(
        JSON.stringify({
          schemaVersion: 2,
          variant: "development",
          version,
          channel: "stable",
          assetUrl: `${url}/app-${version}.dmg`,
          sha256: sha256Bytes(installer),
          size: installer.length,
          ...state.manifest,
        }),
      );
    }
    if (state.respond) return state.respond(request, response);
    // With 300,000 bytes, "bytes=1000-" gives start 1000, a length of 299,000 and the range "bytes
    // 1000-299999/300000". Without a range the start is 0 and the status 200.
    const start = Number(/^bytes=(\d+)-$/.exec(range ?? "")?.[1] ?? 0);
    response.writeHead(range === undefined ? 200 : 206, {
      "Content-Length": installer.length - start,
      ...(range !== undefined && {
        "Content-Range": `bytes ${start}-${installer.length - 1}/${installer.length}`,
      }),
    });
    return response.end(installer.subarray(start));
  });
  return { url, manifestUrl: `${url}/manifest`, installer, version, requests, state };
}
