import { OFFLINE_ASSISTANT_MODEL } from "@corvane/client-sdk/modelProviders/options.ts";
import { todaySignalEvent } from "@corvane/client-sdk/todayHome/signals.ts";
import { useCompanionMemoryBackground } from "@corvane/product-ui/digitalCompanion/memory/useCompanionMemoryBackground.ts";
import { subscribeProductModelConfigurationChange } from "@corvane/product-ui/models/configurationChanges.ts";
import { createTodayBriefArchive } from "@corvane/product-ui/todayHome/brief/engine/archive.ts";
import { useEffect } from "react";
import { useWorkspace, useWorkspaceBridge } from "../../data/pageContext.ts";
import { useCompanionMemorySource } from "../../digitalCompanion/useCompanionMemorySource.ts";
import { useModelOptions } from "../../workbench/useModelOptions.ts";
import { useOfferTodayBriefGeneration, useTodayBriefGeneration } from "./generationContext.tsx";
import { BRIEF_READY_EVENT, type BriefReadyDetail } from "./readyEvent.ts";
import { useDesktopBriefSource } from "./useDesktopBriefSource.ts";

/** For when the connection is there, and its signals have come too early or not at all. */
const RETRY_MS = 60_000;
const REFRESH_ON = [todaySignalEvent("briefs"), todaySignalEvent("settings"), "online"];

/** Writes the brief and has the companion learn, whatever page is open. */
export function DesktopTodayBrief() {
  const source = useDesktopBriefSource();
  const { locale, storageKey } = source;
  const { modelProviders, productSettings } = useWorkspaceBridge();
  useCompanionMemoryBackground({
    source: useCompanionMemorySource(),
    locale,
    storageKey,
    loadModels: modelProviders.available,
  });

  const offer = useOfferTodayBriefGeneration();
  const archive = useTodayBriefGeneration()?.archive;
  useEffect(() => {
    const opened = createTodayBriefArchive(source, {
      storage: localStorage,
      isOnline: () => navigator.onLine,
      onReady({ narrative }, isShown) {
        const detail: BriefReadyDetail = { headline: narrative.cards[0]?.title ?? "", isShown };
        dispatchEvent(new CustomEvent(BRIEF_READY_EVENT, { detail }));
      },
    });
    const leaving = new AbortController();
    const { signal } = leaving;
    let reported: string | undefined;
    /** Of two desktops in different zones, the one that the member is at counts. */
    async function reportTimeZone(): Promise<void> {
      const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
      if (timeZone === reported) return;
      await productSettings.reportTimeZone(timeZone);
      reported = timeZone;
    }
    let retry: ReturnType<typeof setTimeout> | undefined;
    // Offline, the editions that are known stay.
    async function refresh(event?: Event): Promise<void> {
      clearTimeout(retry);
      await reportTimeZone().catch(opened.noteOutOfReach);
      await opened.refresh(event?.type === "online").catch(() => {
        clearTimeout(retry);
        if (!signal.aborted) retry = setTimeout(() => void refresh(), RETRY_MS);
      });
    }
    for (const name of REFRESH_ON) addEventListener(name, (event) => void refresh(event), { signal });
    function onFocus(): void {
      // Timers rest while the computer sleeps.
      opened.wake();
      const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
      if (opened.state().schedule?.timeZone === timeZone) return;
      reported = undefined;
      void reportTimeZone().catch(() => undefined);
    }
    addEventListener("focus", onFocus, { signal });
    offer({ key: `${source.storageKey}:${source.locale}`, archive: opened });
    void refresh();
    return () => {
      leaving.abort();
      clearTimeout(retry);
      opened.close();
      offer(undefined);
    };
  }, [source, offer, productSettings]);

  const hasModel = useModelOptions(true).some(({ model }) => model !== OFFLINE_ASSISTANT_MODEL);
  useEffect(() => archive?.setHasModel(hasModel), [archive, hasModel]);
  const { slug } = useWorkspace();
  useEffect(
    () => archive && subscribeProductModelConfigurationChange(slug, archive.modelsChanged),
    [archive, slug],
  );
  return null;
}
