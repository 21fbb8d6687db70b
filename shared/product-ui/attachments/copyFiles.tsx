import { productToast } from "../components/feedback/ProductToaster.tsx";
import { inTime } from "../data/outgoingText.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { whileCopying } from "./copying.ts";
import { foreignFolderOf } from "./foreignFolders.ts";
import { withRelativePath } from "./relativePath.ts";

/** Pages take far less at once. What goes beyond it, as of a large folder, is read from where it lies. */
const MAX_COPIED_BYTES = 1024 ** 3;
/** Whatever is larger is refused afterwards. */
const MAX_FILE_BYTES = 200 * 1024 ** 2;
/** Nothing is sent until then, and a drive on the network may never answer. */
const MAX_WAIT_MS = 15_000;
const PARALLEL_FILES = 8;
/** Files on this computer are read sooner. */
const NOTICE_AFTER_MS = 500;

const Notice = () => useTranslate()("work.attachments.reading");

async function copyFile(file: File): Promise<File> {
  // In one piece, a large one would hold up the page.
  const content = await new Response(file.stream()).blob();
  const copy = new File([content], file.name, file);
  return file.webkitRelativePath ? withRelativePath(copy, file.webkitRelativePath) : copy;
}

/** Those that aren't copied in time are given as they are. */
async function copyAll(files: readonly File[], isCopied: (file: File) => boolean): Promise<File[]> {
  const given = [...files];
  const waiting = files.entries();
  let room = MAX_COPIED_BYTES;
  let isLate = false;
  const copyWaiting = async () => {
    for (const [index, file] of waiting) {
      if (isLate) return;
      const isNeeded = file.size <= MAX_FILE_BYTES && foreignFolderOf(file) === undefined && isCopied(file);
      if (!isNeeded || file.size > room) continue;
      room -= file.size;
      given[index] = await copyFile(file).catch(() => file);
    }
  };
  await inTime(Promise.all(Array.from({ length: PARALLEL_FILES }, copyWaiting)), MAX_WAIT_MS);
  isLate = true;
  return [...given];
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
