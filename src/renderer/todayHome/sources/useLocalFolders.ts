/*
 * Reads the folders through a query, and has change grant or revoke one through the bridge. Both
 * calls answer with the new list, which goes straight into the query, so no reload is needed to
 * show it. Meanwhile busyKind tells the page which folder is being changed.
 */
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { HomeFolderKind } from "@corvane/client-sdk/homeFolders/consent.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { onWindowEvent } from "@corvane/product-ui/data/signal.ts";
import { useQuery } from "@corvane/product-ui/data/useQuery.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { TodayLocalFolders } from "@corvane/product-ui/todayHome/types.ts";
import { useState } from "react";
import { useBridge } from "../../data/pageContext.ts";
import { onTodayChange } from "../signals.ts";

const onFocus = onWindowEvent("focus");

const FAILURES = { grant: "todayHome.folderGrantFailed", revoke: "todayHome.folderRevokeFailed" } as const;

/** The folders of this computer that the companion may list. They also change in other windows. */
export function useLocalFolders(): TodayLocalFolders {
  const t = useTranslate();
  const { homeFolders } = useBridge();
  const [busyKind, setBusyKind] = useState<HomeFolderKind>();
  // Besides the signal, a return to the window reloads the list, which catches changes made
  // elsewhere in the meantime.
  const folders = useQuery({
    key: ["today", "folders"],
    invalidateOn: [onTodayChange("folders"), (invalidate) => onFocus(() => invalidate())],
    load: () => homeFolders.list(),
  });

  // A failed call ends in a toast and not in a rejection, which is why onGrant and onRevoke can
  // drop the promise.
  async function change(kind: HomeFolderKind, action: "grant" | "revoke"): Promise<void> {
    setBusyKind(kind);
    try {
      const entries = await homeFolders[action](kind);
      folders.setData(entries);
      if (action === "revoke") productToast.success(t("todayHome.folderRevoked"));
      // Without it, the member has cancelled.
      else if (entries.some((entry) => entry.kind === kind))
        productToast.success(t("todayHome.folderGranted"));
    } catch (failure) {
      // A refusal by the system has one text for both actions; other failures take the text of
      // their action.
      const isDenied = failureText(failure).includes("HOME_FOLDER_SYSTEM_DENIED");
      productToast.error(t(isDenied ? "todayHome.folderSystemDenied" : FAILURES[action]));
    }
    // Reached after a failure too, as the catch block doesn't throw again; otherwise the folder
    // would stay busy.
    setBusyKind(undefined);
  }

  return {
    entries: folders.data ?? [],
    loading: folders.isPending,
    error: folders.error !== undefined,
    busyKind,
    onRetry: folders.refetch,
    onGrant: (kind) => void change(kind, "grant"),
    onRevoke: (kind) => void change(kind, "revoke"),
  };
}
