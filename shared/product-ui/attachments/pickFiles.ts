import type { Translate } from "@corvane/localization";
import { copyFiles } from "./copyFiles.tsx";
import { withoutForeignFolders } from "./foreignFolders.ts";

/**
 * Opens the system's file chooser. Resolves to null when cancelled. The host is told the files' native paths only
 * when `needsPaths` is set: preparing to look them up freezes the page briefly. `givesOriginals` is for pages that hand them
 * to the host at once, which may read them from the disk. `source` names the chooser in diagnostics.
 */
export async function pickFiles({
  multiple = true,
  webkitdirectory = false,
  accept = "",
  needsPaths = false,
  givesOriginals = false,
  source = "",
} = {}): Promise<File[] | null> {
  const input = Object.assign(document.createElement("input"), {
    type: "file",
    multiple,
    webkitdirectory,
    accept,
    hidden: true,
  });
  input.toggleAttribute("data-contents-only", !needsPaths);
  if (source) input.dataset["fileSelectionSource"] = source;
  document.body.append(input);
  const picked = await new Promise<File[] | null>((resolve) => {
    input.addEventListener("change", () => resolve([...(input.files ?? [])]), { once: true });
    input.addEventListener("cancel", () => resolve(null), { once: true });
    input.click();
  }).finally(() => input.remove());
  return picked && !needsPaths && !givesOriginals ? copyFiles(picked) : picked;
}

/** What programs keep in the folder is left out, and the user is told. */
export async function pickFolderFiles(t: Translate): Promise<File[] | null> {
  const files = await pickFiles({ webkitdirectory: true, needsPaths: true });
  return files && withoutForeignFolders(files, t);
}
