import { useSyncExternalStore } from "react";
import { useConfirm } from "../../components/overlays/useConfirm.tsx";
import { createSignal } from "../../data/signal.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useTabCloseGuard } from "./documentTab.ts";

const ongoing = new Map<Promise<unknown>, "upload" | "changes">();
const { emit, subscribe } = createSignal();

function follow<Result>(work: Promise<Result>, kind: "upload" | "changes"): Promise<Result> {
  const end = () => {
    ongoing.delete(work);
    emit();
  };
  ongoing.set(work, kind);
  emit();
  work.then(end, end);
  return work;
}

/** An upload that goes on without its dialog or tab, but ends with the window's page: whoever closes that is asked first. */
export const followUpload = <Result>(upload: Promise<Result>): Promise<Result> => follow(upload, "upload");

/** Likewise for changes of many records, which the page sends one after another. */
export const followChanges = <Result>(changes: Promise<Result>): Promise<Result> =>
  follow(changes, "changes");

/** Nobody is asked about what is over by then. */
const ENDS_SOON_MS = 1500;

export function OngoingWork() {
  const t = useTranslate();
  const confirm = useConfirm();
  const isOngoing = useSyncExternalStore(subscribe, () => ongoing.size > 0);
  async function ask(): Promise<boolean | undefined> {
    const soon = new Promise((resolve) => void setTimeout(resolve, ENDS_SOON_MS));
    await Promise.race([Promise.allSettled(ongoing.keys()), soon]);
    if (ongoing.size === 0) return undefined;
    const isUpload = ongoing.values().every((kind) => kind === "upload");
    return confirm({
      title: t(isUpload ? "work.attachments.leave.title" : "common.changing.title"),
      description: t(isUpload ? "work.attachments.leave.description" : "common.changing.description"),
      cancelLabel: t(isUpload ? "work.attachments.leave.stay" : "common.changing.stay"),
      confirmLabel: t("work.attachments.leave.confirm"),
      dangerous: true,
    });
  }
  useTabCloseGuard(isOngoing, ask, { question: "changes" });
  return undefined;
}
