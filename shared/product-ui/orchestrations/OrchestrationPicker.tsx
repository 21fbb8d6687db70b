/*
 * A combobox that loads orchestrations from the server as the user searches. Opening it enables
 * the query, and each search text becomes part of the query's key, so a new text leads to a new
 * load. Nothing is requested for a picker that stays closed.
 */
import { useState } from "react";
import type { Choice } from "../components/forms/choice.tsx";
import { Combobox } from "../components/forms/Combobox.tsx";
import type { PickerProps } from "../components/forms/Select.tsx";
import { useQuery } from "../data/useQuery.ts";
import { useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { ORCHESTRATIONS } from "./commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "./context.ts";

const PAGE_SIZE = 50;

interface OrchestrationPickerProps extends PickerProps {
  readonly value: string | undefined;
  readonly onValueChange: (id: string) => void;
  /** As an empty id. */
  readonly offersAll?: boolean;
}

/** Any orchestration of the workspace. The server searches: there may be thousands. */
export function OrchestrationPicker({ offersAll = false, ...picker }: OrchestrationPickerProps) {
  const [t, locale] = [useTranslate(), useLocale()];
  const { api } = useOrchestrationsScreen();
  const [query, setQuery] = useState("");
  const [isNeeded, setNeeded] = useState(false);
  const found = useQuery({
    key: [ORCHESTRATIONS, "choices", query, locale],
    enabled: isNeeded,
    // Loads the first page alone: an orchestration beyond the first 50 matches is found by a
    // narrower search. An empty text is left out of the request.
    load: () => api.loadDefinitionPage({ page: 1, pageSize: PAGE_SIZE, ...(query && { query }) }, locale),
    keepPrevious: true,
  });
  const all = { value: "", label: t("orchestration.run.anyOrchestration") };
  const choices: readonly Choice[] = (found.data?.items ?? []).map(({ id, name, description }) => ({
    value: id,
    label: name,
    description,
  }));
  // The "any" choice is offered while the search is empty, so it doesn't stand among matches.
  return (
    <Combobox
      {...picker}
      loading={found.isFetching}
      choices={offersAll && !query ? [all, ...choices] : choices}
      onOpen={() => setNeeded(true)}
      onSearch={setQuery}
    />
  );
}
