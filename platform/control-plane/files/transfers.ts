import { ApiError, type ControlPlane, type RawRoute } from "../module.ts";
import { contentPath, removeContent, writeContent, type Digest } from "./contentStore.ts";
import { findFile } from "./fileStore.ts";
import { sendFile } from "./sendFile.ts";
import { requireSignature } from "./signedUrls.ts";

function signedFileId({ now }: ControlPlane, url: URL): string {
  requireSignature(url, now());
  return url.pathname.split("/")[4] ?? "";
}

export const receiveUpload =
  (plane: ControlPlane): RawRoute =>
  async (url, request, response) => {
    const { sql } = plane;
    const id = signedFileId(plane, url);
    const expected = sql.get`SELECT length, sha256 FROM files WHERE id = ${id} AND committed = 0` as
      | Digest
      | undefined;
    if (!expected) throw new ApiError(404, "FILE_NOT_FOUND");
    // An error response still has to go out over the same connection.
    await writeContent(plane, id, request.iterator({ destroyOnReturn: false }), expected.length, expected);
    if (sql.run`UPDATE files SET received = 1 WHERE id = ${id}`.changes === 0) {
      // Its owner was deleted during the transfer.
      await removeContent(plane, id);
      throw new ApiError(404, "FILE_NOT_FOUND");
    }
    response.writeHead(204).end();
  };

export const sendDownload =
  (plane: ControlPlane): RawRoute =>
  async (url, request, response) => {
    const file = findFile(plane, signedFileId(plane, url));
    if (!file) throw new ApiError(404, "FILE_NOT_FOUND");
    await sendFile(request, response, {
      path: contentPath(plane, file.id),
      length: file.length,
      headers: {
        "Content-Type": file.mediaType,
        "Cache-Control": "private, no-store",
        // An uploaded page must not run scripts in the control plane's origin.
        "Content-Security-Policy": "sandbox",
      },
    });
  };
