/*
 * Lists saved prompts to start from and lets those who may manage the workspace add, edit,
 * reorder, hide and delete them. Choosing an entry only passes its prompt to the caller. Each
 * write is a mutation that invalidates the shared scenario key, so the list on show comes from the
 * query and not from a local copy changed by hand. Edits and deletions carry the version they were
 * based on, and a version conflict gets a sentence of its own. The dialog closes by itself only
 * after a successful save.
 */
import { canManageWorkspace } from "@corvane/client-sdk/identity/workspaceRules.ts";
import {
  deserializeOrchestrationApiError,
  rejectWithRefusal,
} from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import { MAX_BUILD_PROMPT_LENGTH } from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import type { AssistantScenario } from "@corvane/client-sdk/orchestrations/assistant/scenarios.ts";
import Plus from "lucide-react/icons/plus";
import { useState } from "react";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { productToast } from "../../components/feedback/ProductToaster.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Input, Textarea } from "../../components/forms/Input.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { failureSentence } from "../commands/mutationError.ts";
import { ORCHESTRATIONS } from "../commands/useOrchestrationCommand.ts";
import { useOrchestrationsScreen } from "../context.ts";

/**
 * The list query adds its page size to this key, while the mutations and the shared edit name it
 * bare. A query for scenarios under another key would miss those reloads.
 */
const SCENARIOS = [ORCHESTRATIONS, "scenarios"] as const;
const PAGE_SIZE = 8;

/**
 * Other failures, and ones that do not deserialize, fall through to the general sentence.
 */
const isConflict = (failure: unknown) =>
  deserializeOrchestrationApiError(failure)?.code === "ORCHESTRATION_SCENARIO_VERSION_CONFLICT";

/**
 * Gives the fields that can be edited, blank for a scenario that does not exist yet. Its keys have
 * to match the texts and labels passed to useSharedEdit.
 */
const textsOf = (scenario: AssistantScenario | undefined) => ({
  title: scenario?.title ?? "",
  prompt: scenario?.prompt ?? "",
});

function ScenarioDialog({
  scenario,
  onClose,
}: {
  readonly scenario: AssistantScenario | undefined;
  readonly onClose: () => void;
}) {
  const t = useTranslate();
  const locale = useLocale();
  const { api } = useOrchestrationsScreen();
  // Only the first render takes these from the scenario, so a newer one that arrives while the
  // dialog is open does not overwrite what is being typed.
  const [title, setTitle] = useState(scenario?.title ?? "");
  const [prompt, setPrompt] = useState(scenario?.prompt ?? "");
  const write = useSharedEdit<AssistantScenario | undefined, ReturnType<typeof textsOf>>(
    scenario,
    { title, prompt },
    {
      fieldsOf: textsOf,
      reloads: [SCENARIOS],
      labels: { title: t("common.name"), prompt: t("orchestration.scenarioSettings.prompt") },
    },
  );
  // The id and version are taken from newest, which the shared edit hands over when saving, and
  // not from the scenario prop. Without newest the spread adds nothing, and the request goes out
  // without an id, as for a new scenario.
  const saving = useMutation(
    () =>
      write((texts, newest) =>
        api
          .saveScenario({ ...(newest && { id: newest.id, version: newest.version }), ...texts, locale })
          .catch(rejectWithRefusal),
      ),
    {
      invalidates: [SCENARIOS],
      inlineError: true,
      errors: (failure) =>
        isConflict(failure) ? t("orchestration.scenarioSettings.conflict") : failureSentence(failure, t),
      onSuccess: onClose,
    },
  );
  return (
    <FormDialog
      title={t(scenario ? "orchestration.scenarioSettings.edit" : "orchestration.scenarioSettings.add")}
      submitLabel={t("common.save")}
      submitDisabled={title.trim() === "" || prompt.trim() === ""}
      busy={saving.isPending}
      error={saving.errorText}
      onSubmit={() => saving.mutate()}
      onClose={onClose}
    >
      <Field label={t("common.name")}>
        <Input autoFocus maxLength={120} value={title} onValueChange={setTitle} />
      </Field>
      <Field label={t("orchestration.scenarioSettings.prompt")} className="mt-4">
        <Textarea rows={6} maxLength={MAX_BUILD_PROMPT_LENGTH} value={prompt} onValueChange={setPrompt} />
      </Field>
    </FormDialog>
  );
}

/** Described processes to begin with. Administrators curate them. */
export function Scenarios({ onChoose }: { readonly onChoose: (prompt: string) => void }) {
  const t = useTranslate();
  const locale = useLocale();
  const { role, api, onChanges } = useOrchestrationsScreen();
  const canManage = canManageWorkspace(role);
  const confirmDeletion = useConfirmDeletion();
  // Undefined keeps the dialog closed, "new" opens it blank, and a scenario opens it for editing.
  // While it is open, the entry with the same id in the latest list is preferred; the one clicked
  // serves if that list does not have it.
  const [edited, setEdited] = useState<AssistantScenario | "new">();
  const [pageSize, setPageSize] = useState(PAGE_SIZE);
  const scenarios = useQuery({
    key: [...SCENARIOS, pageSize],
    // Always page 1 with a growing size, so a longer list replaces the shorter one and nothing has
    // to be joined. From 8 the sizes go to 24, 72 and then 100, where 216 is capped and the button
    // for more disappears.
    load: () => api.loadScenarioPage({ page: 1, pageSize }, locale),
    keepPrevious: true,
    invalidateOn: [onChanges(["orchestration_scenario"])],
  });
  const deletion = useMutation(
    ({ id, version }: AssistantScenario) => api.deleteScenario(id, version, locale),
    {
      invalidates: [SCENARIOS],
      errors: (failure) =>
        isConflict(failure)
          ? t("orchestration.scenarioSettings.conflict")
          : failureSentence(failure, t, t("orchestration.scenarioSettings.deleteFailed")),
      onSuccess: () => productToast.success(t("orchestration.scenarioSettings.deleted")),
    },
  );
  // Serves both moving and showing or hiding. A move up names the entry above as the one to stand
  // before: for C in A, B, C that is B, which gives A, C, B. The first entry has nothing above it
  // and gets no such item.
  const catalog = useMutation(
    (command: Parameters<typeof api.mutateScenarioCatalog>[0]) => api.mutateScenarioCatalog(command, locale),
    { invalidates: [SCENARIOS], errors: failureSentence },
  );
  const { items = [], total = 0 } = scenarios.data ?? {};
  // Has to stay below the hooks, which must run on every render. Those who cannot manage see
  // nothing for an empty list, which is also what missing data amounts to; managers still get the
  // heading and the button to add the first entry.
  if (items.length === 0 && !canManage) return undefined;
  const remove = async (scenario: AssistantScenario) => {
    const title = t("orchestration.scenarioSettings.confirmDeletion", { name: scenario.title });
    // Nothing is sent unless the question is confirmed. The scenario passed on still has the
    // version from the time the menu item was chosen.
    if (await confirmDeletion(title)) deletion.mutate(scenario);
  };
  return (
    <section aria-label={t("orchestration.scenarioSettings.title")}>
      <header className="mb-1 flex items-center">
        <h3 className="grow text-sm text-muted">{t("orchestration.scenarioSettings.title")}</h3>
        {canManage && (
          <IconButton
            size="compact"
            icon={Plus}
            label={t("orchestration.scenarioSettings.add")}
            onClick={() => setEdited("new")}
          />
        )}
      </header>
      {items.length === 0 && (
        <p className="text-sm text-muted">{t("orchestration.scenarioSettings.empty")}</p>
      )}
      <ul className="-mx-2">
        {items.map((scenario, index) => (
          <li key={scenario.id} className="group flex items-center gap-1 rounded-md pr-1 hover:bg-fill">
            <button
              type="button"
              className="min-w-0 grow px-2 py-1.5 text-left"
              onClick={() => onChoose(scenario.prompt)}
            >
              <span className="block truncate font-medium">{scenario.title}</span>
              <span className="line-clamp-2 text-sm text-muted">
                {scenario.visible ? scenario.prompt : t("orchestration.scenarioSettings.hidden")}
              </span>
            </button>
            {canManage && (
              <ActionMenu name={scenario.title} busy={deletion.isPending || catalog.isPending}>
                <DropdownMenuItem onSelect={() => setEdited(scenario)}>{t("common.edit")}</DropdownMenuItem>
                {index > 0 && (
                  <DropdownMenuItem
                    onSelect={() =>
                      catalog.mutate({
                        type: "MOVE",
                        scenarioId: scenario.id,
                        before: items[index - 1]?.id ?? null,
                      })
                    }
                  >
                    {t("orchestration.scenarioSettings.moveUp")}
                  </DropdownMenuItem>
                )}
                <DropdownMenuItem
                  onSelect={() =>
                    catalog.mutate({
                      type: "SET_VISIBLE",
                      scenarioId: scenario.id,
                      visible: !scenario.visible,
                    })
                  }
                >
                  {t(
                    scenario.visible
                      ? "orchestration.scenarioSettings.hide"
                      : "orchestration.scenarioSettings.show",
                  )}
                </DropdownMenuItem>
                <DropdownMenuItem dangerous onSelect={() => void remove(scenario)}>
                  {t("common.delete")}
                </DropdownMenuItem>
              </ActionMenu>
            )}
          </li>
        ))}
      </ul>
      {total > items.length && pageSize < 100 && (
        <TextButton onClick={() => setPageSize(Math.min(100, pageSize * 3))}>
          {t("orchestration.scenarioSettings.more")}
        </TextButton>
      )}
      {edited && (
        <ScenarioDialog
          scenario={edited === "new" ? undefined : (items.find(({ id }) => id === edited.id) ?? edited)}
          onClose={() => setEdited(undefined)}
        />
      )}
    </section>
  );
}
