import { useSyncExternalStore } from "react";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { createSignal } from "../../data/signal.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useTabCloseGuard } from "./documentTab.ts";

const uploads = new Set<Promise<unknown>>();
const { emit, subscribe } = createSignal();

/** An upload that goes on without its dialog or tab, but ends with the window's page: whoever closes that is asked first. */
export function followUpload<Result>(upload: Promise<Result>): Promise<Result> {
  const end = () => {
    uploads.delete(upload);
    emit();
  };
  uploads.add(upload);
  emit();
  upload.then(end, end);
  return upload;
}

/** Nobody is asked about what is over by then. */
const ENDS_SOON_MS = 1500;

export function OngoingUploads() {
  const t = useTranslate();
  const confirm = useConfirm();
  const isUploading = useSyncExternalStore(subscribe, () => uploads.size > 0);
  useTabCloseGuard(isUploading, async () => {
    const soon = new Promise((resolve) => void setTimeout(resolve, ENDS_SOON_MS));
    await Promise.race([Promise.allSettled(uploads), soon]);
    if (uploads.size === 0) return undefined;
    return confirm({
      title: t("work.attachments.leave.title"),
      description: t("work.attachments.leave.description"),
      cancelLabel: t("work.attachments.leave.stay"),
      confirmLabel: t("work.attachments.leave.confirm"),
      dangerous: true,
    });
  });
  return undefined;
}
