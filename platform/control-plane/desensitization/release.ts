import { stat } from "node:fs/promises";
import path from "node:path";
import { sendFile } from "../files/sendFile.ts";
import { ApiError, type ControlPlane, type RawRoute } from "../module.ts";

/**
 * The engine's release, as `scripts/redactionRelease.ts` writes it: for each target a signed catalogue,
 * `<target>/catalog.json`, and the archives that it names. Anybody may fetch it; desktops check the signature.
 */
export const RELEASE_PATH = "/v1/desensitization/release/";

export const releaseFolder = ({ dataRoot }: ControlPlane): string => path.join(dataRoot, "redaction-release");

/** Where the release has what this address names. */
function releaseFile(plane: ControlPlane, pathname: string): string | undefined {
  const names = pathname.startsWith(RELEASE_PATH) ? pathname.slice(RELEASE_PATH.length).split("/") : [""];
  return names.every((name) => /^\w[\w.-]*$/.test(name))
    ? path.join(releaseFolder(plane), ...names)
    : undefined;
}

export const sendRelease =
  (plane: ControlPlane): RawRoute =>
  async ({ pathname }, request, response) => {
    const file = releaseFile(plane, pathname);
    const found = file === undefined ? undefined : await stat(file, { bigint: true }).catch(() => undefined);
    if (file === undefined || !found?.isFile())
      throw new ApiError(404, "DESENSITIZATION_MANIFEST_UNAVAILABLE");
    const entityTag = `"${found.size.toString(16)}-${found.mtimeNs.toString(16)}"`;
    if (request.headers["if-none-match"] === entityTag) {
      return void response.writeHead(304, { ETag: entityTag }).end();
    }
    await sendFile(request, response, {
      path: file,
      length: Number(found.size),
      entityTag,
      headers: {
        "Content-Type": file.endsWith(".json") ? "application/json" : "application/octet-stream",
        "Cache-Control": "no-cache",
      },
    });
  };
