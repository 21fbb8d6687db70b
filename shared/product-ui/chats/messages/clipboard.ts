/*
 * Prepares what goes onto the clipboard: plain text from HTML, a File from an attachment's
 * address, and a PNG from another picture. The three functions are independent and share only the
 * form of their error codes.
 */
import type { RoomAttachment } from "@corvane/client-sdk/groupChats/records.ts";

/** What the page copies by itself, where the host can't. Failures are codes, which the caller words. */

const clipboardFailure = (reason: string) => new Error(`WORK_MESSAGE_CLIPBOARD_${reason}`);

const BLOCKS = "p, div, pre, li, tr, blockquote, h1, h2, h3, h4, h5, h6";

/**
 * Separators are put into the parsed tree first and read out with the text. A row with the cells x
 * and y gives "x", tab, "y", tab, newline; the tab before the newline is then dropped.
 */
export function htmlToPlainText(html: string): string {
  const { body } = new DOMParser().parseFromString(html, "text/html");
  // textContent would include the code of scripts and styles and the labels of buttons.
  for (const element of body.querySelectorAll("script, style, button")) element.remove();
  for (const element of body.querySelectorAll("br")) element.replaceWith("\n");
  for (const element of body.querySelectorAll("td, th")) element.append("\t");
  for (const element of body.querySelectorAll(BLOCKS)) element.append("\n");
  // Nested or empty blocks leave several newlines in a row: three or more shrink to two, which is
  // one blank line, and trim removes those at the ends.
  return body.textContent
    .replaceAll("\t\n", "\n")
    .replaceAll(/\n{3,}/g, "\n\n")
    .trim();
}

type ClipboardFile = Pick<RoomAttachment, "id" | "fileName" | "mediaType" | "length"> &
  Partial<Pick<RoomAttachment, "version">>;

export async function fetchClipboardAttachment(
  { downloadHref }: { readonly downloadHref?: ((file: RoomAttachment) => string) | undefined },
  attachment: ClipboardFile,
  signal?: AbortSignal,
): Promise<File> {
  // Thrown before any request, with the same code as a failed or incomplete download.
  if (!downloadHref) throw clipboardFailure("FILE_UNAVAILABLE");
  const response = await fetch(downloadHref({ ...attachment, version: attachment.version ?? 0 }), {
    credentials: "same-origin",
    ...(signal && { signal }),
  });
  if (!response.ok) throw clipboardFailure("FILE_UNAVAILABLE");
  const content = await response.blob();
  // A download that was cut off must not pass for the file.
  if (content.size !== attachment.length) throw clipboardFailure("FILE_UNAVAILABLE");
  // The type comes from the attachment, not from the response.
  return new File([content], attachment.fileName, { type: attachment.mediaType });
}

/** The one picture format that every clipboard takes. */
export async function convertImageToPng(image: Blob): Promise<Blob> {
  const bitmap = await createImageBitmap(image);
  // The bitmap is released on failure as well, since it can hold much memory outside the
  // JavaScript heap.
  try {
    const canvas = document.createElement("canvas");
    canvas.width = bitmap.width;
    canvas.height = bitmap.height;
    const context = canvas.getContext("2d");
    if (!context) throw clipboardFailure("IMAGE_FAILED");
    context.drawImage(bitmap, 0, 0);
    // toBlob reports failure by passing null, which the next line turns into an error.
    const encoded = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/png"));
    if (!encoded) throw clipboardFailure("IMAGE_FAILED");
    return encoded;
  } finally {
    bitmap.close();
  }
}
