import { useTranslate } from "../../i18n/useTranslate.ts";
import { productToast } from "../feedback/ProductToaster.tsx";

/** An open dialog takes the focus back from whatever lies outside it. */
const openDialog = () => document.activeElement?.closest<HTMLElement>("[role=dialog]") ?? document.body;

/** Copies as a keyboard shortcut does, which needs no permission. Returns whether the browser did it. */
function copyBySelection(text: string, container = openDialog()): boolean {
  const focused = document.activeElement;
  const area = document.createElement("textarea");
  area.value = text;
  area.readOnly = true;
  Object.assign(area.style, { position: "fixed", opacity: "0" });
  container.append(area);
  try {
    area.select();
    return document.execCommand("copy");
  } finally {
    area.remove();
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
  }
}

export async function copyTextToClipboard(text: string, container?: HTMLElement): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    if (!copyBySelection(text, container)) throw new Error("WORKBENCH_COPY_FAILED");
  }
}

/** With the formatted form beside the text, for programs that take it. */
export async function copyFormattedText(text: string, html: string, picture?: Blob): Promise<void> {
  try {
    const item = {
      "text/plain": new Blob([text], { type: "text/plain" }),
      "text/html": new Blob([html], { type: "text/html" }),
      ...(picture && { "image/png": picture }),
    };
    await navigator.clipboard.write([new ClipboardItem(item)]);
  } catch {
    await copyTextToClipboard(text);
  }
}

/** Copies and says so. */
export function useCopyText(): (text: string) => void {
  const t = useTranslate();
  return (text) =>
    void copyTextToClipboard(text).then(
      () => productToast.success(t("common.copied")),
      () => productToast.error(t("common.copyFailed")),
    );
}
