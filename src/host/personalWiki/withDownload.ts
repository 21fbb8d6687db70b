/*
 * Saves a response's body to a private temporary folder, lends the file to a callback and removes
 * the folder afterwards, whether the callback succeeds or fails. The file must not be used after
 * that.
 */
import { createWriteStream } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { attachmentResponseName } from "@corvane/client-sdk/files/attachmentResponses.ts";
import type { DownloadedFile } from "../../main/personalWiki/entries.ts";
import { SOURCE_UNAVAILABLE } from "./repository/notes.ts";

/** The extension stays, since it says whether the file is converted. */
export async function withDownload<Result>(
  response: Response,
  displayName: string | undefined,
  use: (file: DownloadedFile) => Promise<Result>,
): Promise<Result> {
  if (response.status !== 200 || !response.body) {
    // Cancelling the unread body lets its connection go.
    await response.body?.cancel();
    throw new Error(SOURCE_UNAVAILABLE);
  }
  const name = attachmentResponseName(response.headers.get("Content-Disposition"), displayName);
  const folder = await mkdtemp(path.join(tmpdir(), "corvane-wiki-attachment-"));
  try {
    // Of the name that the server gave, only the extension reaches the disk.
    const file = path.join(folder, `source${path.extname(name)}`);
    await pipeline(Readable.fromWeb(response.body), createWriteStream(file, { flags: "wx", mode: 0o600 }));
    // The `await` matters: without it the folder would be removed while `use` still reads.
    return await use({ name, path: file });
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
