import type { WorkflowImage } from "@corvane/client-sdk/externalTodos/workflow.ts";
import { readBounded, type KeltConnection } from "./connection.ts";
import { KELT_PATHS } from "./protocol.ts";

/** As a data address, an image of this size has at most 2,800,000 characters. */
const MAX_IMAGE_BYTES = 2_090_000;
const MAX_IMAGES = 20;
const MAX_TOTAL_BYTES = 12_000_000;
const MAX_REDIRECTS = 3;

const SIGNATURES: readonly (readonly [type: string, offset: number, signature: string])[] = [
  ["png", 0, "\x89PNG"],
  ["jpeg", 0, "\xff\xd8\xff"],
  ["gif", 0, "GIF8"],
  ["webp", 8, "WEBP"],
];

/** By its first bytes: what the platform says of a file proves nothing. */
const imageType = (bytes: Buffer) =>
  SIGNATURES.find(
    ([, offset, signature]) => bytes.toString("latin1", offset, offset + signature.length) === signature,
  )?.[0];

async function download(connection: KeltConnection, fileId: string): Promise<Buffer | undefined> {
  let path = `${KELT_PATHS.filePreview}?fileId=${encodeURIComponent(fileId)}`;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    const response = await connection.send(path);
    if (response.status === 200) return readBounded(response, MAX_IMAGE_BYTES);
    await response.body?.cancel();
    const location = response.headers.get("location");
    if (response.status < 300 || response.status >= 400 || !location) return undefined;
    const { origin, pathname, search } = new URL(location, new URL(path, connection.login.apiOrigin));
    // The login would go along, and so would a request into somebody's network.
    if (origin !== connection.login.apiOrigin) return undefined;
    path = pathname + search;
  }
  return undefined;
}

/** The pictures of one form. One that can't be had stays without its data; the form is still shown. */
export function workflowImages(connection: KeltConnection) {
  let count = 0;
  let totalBytes = 0;
  return async ({
    fileId,
    name,
  }: {
    readonly fileId: string;
    readonly name: string;
  }): Promise<WorkflowImage> => {
    count += 1;
    if (count > MAX_IMAGES || totalBytes > MAX_TOTAL_BYTES) return { alt: name };
    const bytes = await download(connection, fileId).catch(() => undefined);
    const type = bytes && imageType(bytes);
    if (!type) return { alt: name };
    totalBytes += bytes.length;
    return { alt: name, dataUrl: `data:image/${type};base64,${bytes.toString("base64")}` };
  };
}
