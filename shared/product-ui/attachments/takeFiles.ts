import { MAX_WORK_ATTACHMENT_BYTES } from "@corvane/client-sdk/workItems/attachments.ts";
import type { Translate } from "@corvane/localization";
import { productToast } from "../components/feedback/ProductToaster.tsx";

interface FileLimits {
  readonly count: number;
  /** How many there are already. */
  readonly taken?: number;
  readonly bytes?: number;
}

/** Those of the files that fit. The user is told when some don't. */
export function takeFiles(
  files: readonly File[],
  { count, taken = 0, bytes = MAX_WORK_ATTACHMENT_BYTES }: FileLimits,
  t: Translate,
): readonly File[] {
  const fitting = files.filter(({ size }) => size > 0 && size <= bytes).slice(0, Math.max(0, count - taken));
  if (fitting.length < files.length)
    productToast.error(t("work.attachments.limits", { count, size: bytes / 1024 ** 2 }));
  return fitting;
}
