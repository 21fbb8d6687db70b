/*
 * Edits the automatic approval settings of one application: whether it is on, which agent judges,
 * which decisions it may take and the rule templates. All changes, those from the nested rule
 * dialog included, gather in one draft and are stored only when this dialog is saved. Saving goes
 * through the shared edit, which loads the settings as they stand now and calls back with the
 * fields to write and the newest copy; the two are then joined for onSave. If the stored agent is
 * marked as changed, its instructions are shown with a box to confirm them, and the confirmation
 * travels with the save.
 */
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import type {
  AutoApprovalAdminSettings,
  AutoApprovalEntry,
} from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import type { WorkflowAction } from "@corvane/client-sdk/externalTodos/workflow.ts";
import { ruleText } from "@corvane/client-sdk/externalTodos/ruleText.ts";
import type { ActorPage, ActorPageRequest } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import Plus from "lucide-react/icons/plus";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useSharedEdit } from "../../data/useSharedEdit.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useFormat, useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { newEntry, RuleDialog } from "../autoApproval/RuleDialog.tsx";
import type { AutoApprovalSource } from "../autoApproval/source.ts";
import { unifiedTodoErrors } from "./errors.ts";

const PAGE_SIZE = 20;
/**
 * Only these two get a checkbox. Ticking one adds or removes just that action, so any other action
 * already in allowedActions is kept.
 */
const DECISIONS: readonly WorkflowAction[] = ["SUBMIT", "REJECT"];

/**
 * The part of the settings that this dialog edits. The same four fields make up the draft handed
 * to the shared edit and its labels, so another editable setting has to be added in all three
 * places.
 */
const fieldsOf = ({ enabled, agentId, allowedActions, entries }: AutoApprovalAdminSettings) => ({
  enabled,
  agentId,
  allowedActions,
  entries,
});

interface JudgingAgentDialogProps {
  readonly systemName: string;
  readonly settings: AutoApprovalAdminSettings;
  readonly source: AutoApprovalSource;
  readonly loadAgents: (request: ActorPageRequest) => Promise<ActorPage>;
  /** The settings as they stand now. */
  readonly load: () => Promise<AutoApprovalAdminSettings>;
  readonly onSave: (settings: AutoApprovalAdminSettings) => Promise<unknown>;
  readonly onClose: () => void;
}

/** Whether members may have to-dos approved automatically, by whom, and what may come of it at most. */
export function JudgingAgentDialog({
  systemName,
  settings,
  source,
  loadAgents,
  load,
  onSave,
  onClose,
}: JudgingAgentDialogProps) {
  const t = useTranslate();
  const locale = useLocale();
  const format = useFormat();
  // Starts from the whole settings, but only the four edited fields are read back. The rest
  // reaches onSave from the newest copy, not from here.
  const [{ enabled, agentId, allowedActions, entries }, setDraft] = useState(settings);
  // The change concerns the stored agent, so the warning goes when another agent is chosen and
  // returns when the stored one is chosen again.
  const changed = agentId === settings.agentId ? settings.changedAgent : undefined;
  const [isConfirmed, setConfirmed] = useState(false);
  const [edited, setEdited] = useState<AutoApprovalEntry>();
  const [search, setSearch] = useState("");
  // Merges into the latest draft rather than the rendered one, so several calls in one event add
  // up.
  const change = (fields: Partial<AutoApprovalAdminSettings>) =>
    setDraft((draft) => ({ ...draft, ...fields }));
  // Asks for the first page only. Agents beyond the first 20 are reached by searching.
  const request = { category: "AGENT", locale, page: 1, pageSize: PAGE_SIZE } as const;
  // The chosen agent is part of the key because load asks for it through recentIds; without it, a
  // new choice would keep using an answer that was requested for the former agent.
  const agents = useQuery({
    key: ["unifiedTodos", "agents", search, agentId],
    keepPrevious: true,
    load: () =>
      loadAgents({ ...request, query: search, ...(agentId !== undefined && { recentIds: [agentId] }) }),
  });
  const { items = [], recent = [] } = agents.data ?? {};
  // Adds the recent agents that the search hasn't found already, so that no choice appears twice:
  // items a and b with recent b and c give a, b, c. This keeps the chosen agent among the choices,
  // with its name, while the search text matches only others.
  const found = [...items, ...recent.filter(({ id }) => !items.some((each) => each.id === id))];
  /** Of the agent that somebody else has chosen meanwhile. */
  const [names] = useState(() => new Map<string | undefined, string>());
  const write = useSharedEdit(
    settings,
    { enabled, agentId, allowedActions, entries },
    {
      fieldsOf,
      // Besides the settings it fetches the name of the agent stored in them, which may not be
      // among those loaded for the combobox. The name has to be in the map before the settings are
      // returned, because the agentId label looks it up there without waiting and falls back to a
      // blank.
      async load() {
        const stored = await load();
        if (stored.agentId !== undefined) {
          const { recent = [] } = await loadAgents({ ...request, query: "", recentIds: [stored.agentId] });
          for (const { id, name } of recent) names.set(id, name);
        }
        return stored;
      },
      labels: {
        enabled: t("settings.unifiedTodos.judgeEnabled"),
        agentId: [t("settings.unifiedTodos.judgeAgent"), (id) => names.get(id) ?? ""],
        allowedActions: [
          t("settings.unifiedTodos.judgeActions"),
          (actions) => format.list(actions.map((action) => t(`externalTodos.action.${action}`))),
        ],
        entries: [
          t("settings.unifiedTodos.templates"),
          (rules) => rules.map((entry) => ruleText(entry, t, format)).join("\n"),
        ],
      },
    },
  );
  // The agent is taken out of the newest copy because its spread would bring it back when the
  // fields to write have none. The changedAgent entry is dropped too, as it reports on the stored
  // agent and isn't a setting.
  const form = useWriteForm(
    () =>
      write((fields, { agentId: _agent, changedAgent: _changed, ...newest }) => {
        // Taken apart so that agentId is left out altogether when there is none, instead of being
        // passed as undefined.
        const { agentId: judge, ...others } = fields;
        // The edited fields come after the newest copy and win over it, while settings not edited
        // here, such as applicationId, are kept from it. The fingerprint is added only if the box
        // is ticked and the agent being written is still the one in the draft: had the shared edit
        // settled on another agent, the tick would say nothing about that one. It is the
        // fingerprint of the settings shown, not of those just loaded.
        return onSave({
          ...newest,
          ...others,
          ...(judge !== undefined && { agentId: judge }),
          // What was confirmed is what was shown.
          ...(changed && isConfirmed && judge === agentId && { confirmedAgent: changed.fingerprint }),
        });
      }),
    { errors: unifiedTodoErrors, onClose },
  );
  // Replaces the entry with the same id in its place, or appends a new one. With r1 and r2 in the
  // list, saving r1 keeps the order, and saving r3 gives r1, r2, r3. It changes the draft only, so
  // closing this dialog without saving drops the rule.
  const put = async (entry: AutoApprovalEntry) =>
    change({
      entries: entries.some(({ id }) => id === entry.id)
        ? entries.map((each) => (each.id === entry.id ? entry : each))
        : [...entries, entry],
    });
  // An agent and at least one action are needed only while the switch is on. Turned off, the
  // settings can be saved without either.
  return (
    <FormDialog
      {...form}
      title={t("settings.unifiedTodos.judge", { system: systemName })}
      description={t("settings.unifiedTodos.judgeDescription")}
      submitDisabled={enabled && (agentId === undefined || allowedActions.length === 0)}
    >
      <Field label={t("settings.unifiedTodos.judgeEnabled")}>
        <Switch checked={enabled} onCheckedChange={(next) => change({ enabled: next })} />
      </Field>
      <Field label={t("settings.unifiedTodos.judgeAgent")}>
        <Combobox
          choices={found.map(({ id, name, description }) => ({
            value: id,
            label: name,
            ...(description !== undefined && { description }),
          }))}
          loading={agents.isFetching}
          onSearch={setSearch}
          value={agentId}
          onValueChange={(next) => change({ agentId: next })}
        />
      </Field>
      {changed && (
        <Alert tone="warning" title={t("settings.unifiedTodos.agentChanged")} className="mb-4">
          {/* Set apart: whoever has written it must not seem to be the product. */}
          <blockquote className="my-2 max-h-48 overflow-y-auto rounded-md border border-line bg-surface px-3 py-2">
            {changed.model !== undefined && (
              <p className="font-mono text-sm">{plainModelName(changed.model)}</p>
            )}
            <p className="whitespace-pre-wrap wrap-anywhere">{changed.instructions}</p>
          </blockquote>
          <Checkbox checked={isConfirmed} onCheckedChange={setConfirmed}>
            {t("settings.unifiedTodos.confirmAgent")}
          </Checkbox>
        </Alert>
      )}
      <p className="mb-1.5 font-medium">{t("settings.unifiedTodos.judgeActions")}</p>
      {DECISIONS.map((action) => (
        <Checkbox
          key={action}
          checked={allowedActions.includes(action)}
          onCheckedChange={(checked) =>
            change({
              allowedActions: checked
                ? [...allowedActions, action]
                : allowedActions.filter((each) => each !== action),
            })
          }
        >
          {t(`externalTodos.action.${action}`)}
        </Checkbox>
      ))}
      <p className="mt-4 font-medium">{t("settings.unifiedTodos.templates")}</p>
      <p className="text-sm text-muted">{t("settings.unifiedTodos.templatesDescription")}</p>
      <ul className="divide-y divide-line">
        {entries.map((entry) => {
          // A rule that names no workflow applies to any, and says so here. The same text names
          // the row's action menu, which would otherwise have no name.
          const workflows =
            format.list(entry.workflows.map(({ name }) => name)) || t("settings.unifiedTodos.anyWorkflow");
          return (
            <li key={entry.id} className="flex items-center gap-2 py-1.5">
              <span className="min-w-0 grow">
                <span className="block truncate">{workflows}</span>
                <span className="block truncate text-sm text-muted">{ruleText(entry, t, format)}</span>
              </span>
              <ActionMenu name={workflows}>
                <DropdownMenuItem onSelect={() => setEdited(entry)}>
                  {t("autoApproval.edit")}
                </DropdownMenuItem>
                <DropdownMenuItem
                  dangerous
                  onSelect={() => change({ entries: entries.filter((each) => each !== entry) })}
                >
                  {t("common.delete")}
                </DropdownMenuItem>
              </ActionMenu>
            </li>
          );
        })}
      </ul>
      <Button
        tone="ghost"
        size="compact"
        icon={Plus}
        className="justify-self-start"
        onClick={() => setEdited(newEntry())}
      >
        {t("autoApproval.addRule")}
      </Button>
      {edited && (
        <RuleDialog
          isTemplate
          entry={edited}
          applicationId={settings.applicationId}
          source={source}
          onSave={put}
          onClose={() => setEdited(undefined)}
        />
      )}
    </FormDialog>
  );
}
