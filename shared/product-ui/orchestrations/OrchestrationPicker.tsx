import { useState } from "react";
import type { Choice } from "../components/forms/choice.tsx";
import { Combobox } from "../components/forms/Combobox.tsx";
import type { PickerProps } from "../components/forms/Select.tsx";
import { useQuery } from "../data/useQuery.ts";
import { useLocale } from "../i18n/useTranslate.ts";
import { ORCHESTRATIONS } from "./commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "./context.ts";

const PAGE_SIZE = 50;

interface OrchestrationPickerProps extends PickerProps {
  readonly value: string | undefined;
  readonly onValueChange: (id: string) => void;
  /** Listed first, such as "Any". */
  readonly extraChoices?: readonly Choice[];
}

/** Any orchestration of the workspace. The server searches: there may be thousands. */
export function OrchestrationPicker({ extraChoices = [], ...picker }: OrchestrationPickerProps) {
  const locale = useLocale();
  const { api } = useOrchestrationsScreen();
  const [query, setQuery] = useState("");
  const [isNeeded, setNeeded] = useState(false);
  const found = useQuery({
    key: [ORCHESTRATIONS, "choices", query, locale],
    enabled: isNeeded,
    load: () => api.loadDefinitionPage({ page: 1, pageSize: PAGE_SIZE, ...(query && { query }) }, locale),
    keepPrevious: true,
  });
  const choices: readonly Choice[] = (found.data?.items ?? []).map(({ id, name, description }) => ({
    value: id,
    label: name,
    description,
  }));
  return (
    <Combobox
      {...picker}
      loading={found.isFetching}
      choices={query ? choices : [...extraChoices, ...choices]}
      onOpen={() => setNeeded(true)}
      onSearch={setQuery}
    />
  );
}
