/*
 * Loads the memory state of one source and shows it with a learning switch, notices and tabs. The
 * outer component puts the source into a context, from which the parts take their request
 * function, so none of them has to be handed it. The state query is the shared centre: the switch
 * writes its answer straight into it, while other changes make it load again. Using the source's
 * key as the React key remounts the hub for another source, so no tab or pending change carries
 * over.
 */
import {
  parseCompanionMemoryState,
  type CompanionMemoryState,
} from "@corvane/client-sdk/digitalCompanion/memoryResponses.ts";
import Crown from "lucide-react/icons/crown";
import { useState, type ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { SettingsRow } from "../../components/layout/Settings.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { AddMemoryMenu } from "./AddMemoryMenu.tsx";
import { DocumentNotice } from "./DocumentNotice.tsx";
import { MemoryLibrary } from "./MemoryLibrary.tsx";
import {
  announceMemoryUpdate,
  MEMORY_KEY,
  MemorySourceContext,
  onMemoryUpdated,
  useMemorySource,
  type CompanionMemorySource,
} from "./memoryPort.ts";
import { MemoryProfileView } from "./MemoryProfileView.tsx";

/**
 * The switch shows the wanted value while a save is pending and the loaded state otherwise, so
 * after a failure it falls back to what was last known. It is disabled meanwhile, which keeps two
 * saves from running with the same version.
 */
function LearningSwitch({
  state,
  onChanged,
}: {
  readonly state: CompanionMemoryState;
  readonly onChanged: (state: CompanionMemoryState) => void;
}) {
  const t = useTranslate();
  const locale = useLocale();
  const { request } = useMemorySource();
  const save = useMutation(
    async (enabled: boolean) => {
      // Each write names the version it is based on, so a retry needs the version of a freshly
      // loaded state.
      const set = async (version: number) =>
        parseCompanionMemoryState(await request({ operation: "set-learning", enabled, version }));
      // The await matters: a bare return would let the rejected promise leave the try block, and
      // the catch would never run.
      try {
        return await set(state.version);
      } catch {
        // It may have been switched on another desktop meanwhile, or the answer got lost.
        const fresh = parseCompanionMemoryState(await request({ operation: "state", locale }));
        // Say the write with version 4 fails and the fresh state has version 5. If it already
        // holds the wanted value, it counts as the result and nothing more is sent. Otherwise one
        // more write goes out with version 5, and a failure of that one reaches the user.
        return fresh.learningEnabled === enabled ? fresh : set(fresh.version);
      }
    },
    {
      errors: { fallback: "memoryHub.saveFailed" },
      // The answer replaces the loaded state at once, so the next toggle starts from the new
      // version without waiting for a reload.
      onSuccess(changed) {
        onChanged(changed);
        productToast.success(t("memoryHub.policySaved"));
        announceMemoryUpdate();
      },
    },
  );
  return (
    <div className="rounded-lg border border-line bg-surface">
      <SettingsRow label={t("memoryHub.learning")} description={t("memoryHub.learningHint")}>
        <Switch
          checked={save.pendingInputs[0] ?? state.learningEnabled}
          disabled={save.isPending}
          onCheckedChange={save.mutate}
        />
      </SettingsRow>
    </div>
  );
}

/** Corrections that were made offline and that the memory has outrun. */
function Conflicts({ keys }: { readonly keys: readonly string[] }) {
  const t = useTranslate();
  const { request } = useMemorySource();
  // Sends the keys that are on display, not a general order to discard everything, so a conflict
  // the user hasn't been told about isn't named in the request.
  const dismiss = useMutation(() => request({ operation: "discard-local-conflicts", keys: [...keys] }), {
    invalidates: [MEMORY_KEY],
    errors: { fallback: "memoryHub.saveFailed" },
  });
  return (
    <Alert
      tone="warning"
      className="mt-3"
      action={
        <Button size="compact" busy={dismiss.isPending} onClick={() => dismiss.mutate()}>
          {t("memoryHub.dismissConflicts")}
        </Button>
      }
    >
      {t("memoryHub.conflicts", { count: keys.length })}
    </Alert>
  );
}

interface MemoryHubProps {
  /** Kept beside the memories, where the screen has one. */
  readonly diary?: ReactNode;
}

function MemoryHub({ diary }: MemoryHubProps) {
  const t = useTranslate();
  const format = useFormat();
  const locale = useLocale();
  const { key, request, facts, onChanged } = useMemorySource();
  const [tab, setTab] = useState<"about" | "all" | "diary">("about");
  // Loads again when the source reports a change or a memory update is announced, as the switch
  // above does after saving. The source's key is part of the query key, which keeps the states of
  // two sources apart.
  const query = useQuery({
    key: [...MEMORY_KEY, "state", key],
    invalidateOn: [onChanged, onMemoryUpdated],
    load: async () => parseCompanionMemoryState(await request({ operation: "state", locale })),
  });
  // The newest change among all facts, in milliseconds. Without facts Math.max gives -Infinity,
  // which can't be formatted as a date, so the line that uses it must stay behind the check for
  // facts.
  const updatedAt = Math.max(...facts.map((fact) => Date.parse(fact.updatedAt)));
  return (
    <section aria-labelledby="companion-memory" className="shrink-0">
      <header className="mb-2.5 flex items-end gap-2">
        <div className="min-w-0 grow">
          <h2 id="companion-memory" className="flex items-center gap-1.5 font-semibold">
            <Crown aria-hidden="true" className="size-4 text-accent-ink" />
            {t("memoryHub.title")}
          </h2>
          {facts.length > 0 && (
            <p className="text-sm text-muted">
              {t("todayHome.sources.memoryUpdated", { date: format.date(updatedAt) })}
            </p>
          )}
        </div>
        <AddMemoryMenu />
      </header>
      <AsyncView query={query} errors={{ fallback: "memoryHub.loadFailed" }}>
        {(state) => (
          <>
            <LearningSwitch state={state} onChanged={query.setData} />
            {state.offlineEditConflicts && state.offlineEditConflicts.length > 0 && (
              <Conflicts keys={state.offlineEditConflicts} />
            )}
            <DocumentNotice />
            <Tabs
              aria-label={t("memoryHub.title")}
              className="mt-3"
              listClassName="px-0"
              value={tab}
              onValueChange={setTab}
              tabs={[
                { value: "about", label: t("memoryHub.about") },
                { value: "all", label: t("memoryHub.all") },
                ...(diary ? [{ value: "diary" as const, label: t("todayDiary.name") }] : []),
              ]}
            >
              {tab === "about" && <MemoryProfileView state={state} />}
              {tab === "all" && <MemoryLibrary />}
              {tab === "diary" && diary}
            </Tabs>
          </>
        )}
      </AsyncView>
    </section>
  );
}

/** What the companion knows about the member, to be read, corrected and forgotten. */
export const CompanionMemorySettings = ({
  source,
  diary,
}: MemoryHubProps & { readonly source: CompanionMemorySource }) => (
  <MemorySourceContext value={source}>
    <MemoryHub key={source.key} diary={diary} />
  </MemorySourceContext>
);
