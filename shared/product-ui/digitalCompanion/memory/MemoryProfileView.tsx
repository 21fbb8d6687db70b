/*
 * Shows what the companion has concluded about the member, grouped by category, above which a
 * running text can be written on request. The entries are read from the profile inside the memory
 * state, while the facts behind them come from the memory source and are joined by key. Opening an
 * entry shows its fact with the usual actions. The written text lives in component state together
 * with the memory version it belongs to, and disappears from view as soon as the version differs.
 */
import { readDreamingProfile } from "@corvane/client-sdk/digitalCompanion/briefMemoryContext.ts";
import type { CompanionMemoryState } from "@corvane/client-sdk/digitalCompanion/memoryResponses.ts";
import { selectGroundedProfileEntries } from "@corvane/client-sdk/digitalCompanion/profile/grounding.ts";
import { profileCategories } from "@corvane/client-sdk/digitalCompanion/profile/profile.ts";
import { neutralizeLeadWording } from "@corvane/client-sdk/digitalCompanion/profile/wording.ts";
import type { TodayProfileNarrative } from "@corvane/client-sdk/todayHome/brief/profileNarrative.ts";
import Sparkles from "lucide-react/icons/sparkles";
import { useMemo, useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { Disclosure } from "./Disclosure.tsx";
import { MemoryFact } from "./MemoryFact.tsx";
import { useMemorySource } from "./memoryPort.ts";

/**
 * Joins an entry to its fact: the key "memory:42" belongs to the fact with id "42".
 */
const FACT_PREFIX = "memory:";

/** All of it as one text, which goes once the memory has changed: something in it may have been forgotten. */
function ProfileText({ memoryVersion }: Pick<CompanionMemoryState, "memoryVersion">) {
  const t = useTranslate();
  const { writeProfile } = useMemorySource();
  // The version is stored with the text so that staleness can be told by comparing, without an
  // effect that clears it.
  const [written, setWritten] = useState<TodayProfileNarrative & { readonly memoryVersion: number }>();
  const write = useMutation(writeProfile, {
    errors: { fallback: "memoryHub.writeFailed" },
    // An answer without a narrative changes nothing, so an earlier text stays.
    onSuccess: ({ profileNarrative }) =>
      profileNarrative && setWritten({ ...profileNarrative, memoryVersion }),
  });
  // Text written at version 7 is hidden once the memory is at 8, and the button offers a first
  // writing again. Before any text exists, the left side is undefined and this is false.
  const isCurrent = written?.memoryVersion === memoryVersion;
  // The intro comes first, then the paragraphs of all sections in their order, as one flat list.
  const paragraphs = isCurrent
    ? [written.intro, ...written.sections.flatMap((section) => section.paragraphs)]
    : [];
  return (
    <section aria-label={t("memoryHub.about")} className="grid max-w-200 gap-2">
      {paragraphs.map(({ text }, index) => (
        <p key={index} className="wrap-anywhere">
          {text}
        </p>
      ))}
      <Button
        key="write"
        icon={Sparkles}
        busy={write.isPending}
        className="justify-self-start"
        onClick={() => write.mutate()}
      >
        {t(isCurrent ? "memoryHub.writeAgain" : "memoryHub.write")}
      </Button>
    </section>
  );
}

/** What the companion has concluded about the member, under five headings. */
export function MemoryProfileView({ state }: { readonly state: CompanionMemoryState }) {
  const t = useTranslate();
  const { facts } = useMemorySource();
  // One key for the whole view, so opening an entry closes the one open in another category.
  const [openKey, setOpenKey] = useState<string>();
  const { dreamingProfile, memoryVersion } = state;
  // Depends on the profile alone, so opening and closing entries doesn't select them again. A
  // profile that can't be read gives an empty list.
  const entries = useMemo(() => {
    const profile = readDreamingProfile(dreamingProfile);
    return profile ? selectGroundedProfileEntries(profile) : [];
  }, [dreamingProfile]);
  // Returns before the running text as well, so without entries there is no button to write one.
  if (entries.length === 0)
    return <EmptyState icon={Sparkles} title={t("memoryHub.empty")} description={t("memoryHub.emptyHint")} />;
  return (
    <div className="grid gap-5 pt-3">
      <ProfileText memoryVersion={memoryVersion} />
      {profileCategories.map((category) => {
        // Filtering keeps the order of `entries`, and a category without any gets no heading.
        const shown = entries.filter((entry) => entry.category === category);
        return (
          shown.length > 0 && (
            <section key={category} aria-label={t(`memoryHub.category.${category}`)}>
              <h3 className="mb-1.5 text-sm font-medium text-muted">{t(`memoryHub.category.${category}`)}</h3>
              <ul className="divide-y divide-line rounded-lg border border-line">
                {shown.map(({ key, text }) => {
                  // An entry may have no matching fact; it can still be opened, but then has
                  // nothing inside.
                  const fact = facts.find(({ id }) => `${FACT_PREFIX}${id}` === key);
                  return (
                    <Disclosure
                      key={key}
                      title={neutralizeLeadWording(text)}
                      open={openKey === key}
                      onToggle={() => setOpenKey(openKey === key ? undefined : key)}
                    >
                      {fact && <MemoryFact fact={fact} memoryVersion={memoryVersion} withoutText />}
                    </Disclosure>
                  );
                })}
              </ul>
            </section>
          )
        );
      })}
    </div>
  );
}
