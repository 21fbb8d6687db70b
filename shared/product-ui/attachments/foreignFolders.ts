import { isForeignFolder } from "@corvane/client-sdk/files/foreignFolders.ts";
import type { Translate } from "@corvane/localization";
import { productToast } from "../components/feedback/ProductToaster.tsx";

/** Tells the user which folders inside a chosen one aren't added. */
export function reportLeftOut(folders: ReadonlySet<string>, t: Translate): void {
  if (folders.size > 0)
    productToast.info(t("desktop.workbench.composer.leftOut", { names: [...folders].join(", ") }));
}

/** The folder inside a chosen one in which programs keep this file, if it lies in such a one. */
export const foreignFolderOf = ({ webkitRelativePath, name }: File): string | undefined =>
  (webkitRelativePath || name).split("/").slice(1, -1).find(isForeignFolder);

/** The files of a chosen folder without those that programs keep there. */
export function withoutForeignFolders(files: readonly File[], t: Translate): File[] {
  const leftOut = new Set<string>();
  const kept = files.filter((file) => {
    const foreign = foreignFolderOf(file);
    if (foreign !== undefined) leftOut.add(foreign);
    return foreign === undefined;
  });
  reportLeftOut(leftOut, t);
  return kept;
}
