import { productToast } from "../components/feedback/ProductToaster.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { whileCopying } from "./copying.ts";
import { withRelativePath } from "./relativePath.ts";

/** Pages take far less at once. What goes beyond it, as of a large folder, is read from where it lies. */
const MAX_COPIED_BYTES = 1024 ** 3;
/** Files on this computer are read sooner. */
const NOTICE_AFTER_MS = 500;

const Notice = () => useTranslate()("work.attachments.reading");

async function copyFile(file: File): Promise<File> {
  // In one piece, a large one would hold up the page.
  const content = await new Response(file.stream()).blob();
  const copy = new File([content], file.name, file);
  return file.webkitRelativePath ? withRelativePath(copy, file.webkitRelativePath) : copy;
}

async function copyAll(files: readonly File[], isCopied: (file: File) => boolean): Promise<File[]> {
  const copies: File[] = [];
  let room = MAX_COPIED_BYTES;
  for (const file of files) {
    const fits = file.size <= room && isCopied(file);
    if (fits) room -= file.size;
    copies.push(fits ? await copyFile(file).catch(() => file) : file);
  }
  return copies;
}

/**
 * A page can't read a file any more once it has been saved anew. So whatever lets people choose files gives out copies, which
 * stay as they were then. One that can't be read is given as it is, and fails where it is used.
 */
export function copyFiles(
  files: readonly File[],
  isCopied: (file: File) => boolean = () => true,
): Promise<File[]> {
  let notice: string | number | undefined;
  const timer = setTimeout(() => {
    notice = productToast.loading(<Notice />, { duration: Infinity });
  }, NOTICE_AFTER_MS);
  return whileCopying(copyAll(files, isCopied)).finally(() => {
    clearTimeout(timer);
    if (notice !== undefined) productToast.dismiss(notice);
  });
}
