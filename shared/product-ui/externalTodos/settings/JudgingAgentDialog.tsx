import type { AutoApprovalAdminSettings } from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import type { WorkflowAction } from "@corvane/client-sdk/externalTodos/workflow.ts";
import type { ActorPage, ActorPageRequest } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import { useState } from "react";
import { Checkbox } from "../../components/forms/Checkbox.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { unifiedTodoErrors } from "./errors.ts";

const PAGE_SIZE = 20;
const DECISIONS: readonly WorkflowAction[] = ["SUBMIT", "REJECT"];

interface JudgingAgentDialogProps {
  readonly systemName: string;
  readonly settings: AutoApprovalAdminSettings;
  readonly loadAgents: (request: ActorPageRequest) => Promise<ActorPage>;
  readonly onSave: (settings: AutoApprovalAdminSettings) => Promise<unknown>;
  readonly onClose: () => void;
}

/** Whether members may have to-dos approved automatically, by whom, and what may come of it at most. */
export function JudgingAgentDialog({
  systemName,
  settings,
  loadAgents,
  onSave,
  onClose,
}: JudgingAgentDialogProps) {
  const t = useTranslate();
  const locale = useLocale();
  const [{ enabled, agentId, allowedActions }, setDraft] = useState(settings);
  const [search, setSearch] = useState("");
  const change = (fields: Partial<AutoApprovalAdminSettings>) =>
    setDraft((draft) => ({ ...draft, ...fields }));
  const agents = useQuery({
    key: ["unifiedTodos", "agents", search, agentId],
    keepPrevious: true,
    load: () =>
      loadAgents({
        category: "AGENT",
        query: search,
        locale,
        page: 1,
        pageSize: PAGE_SIZE,
        ...(agentId !== undefined && { recentIds: [agentId] }),
      }),
  });
  const { items = [], recent = [] } = agents.data ?? {};
  const found = [...items, ...recent.filter(({ id }) => !items.some((each) => each.id === id))];
  const form = useWriteForm(
    () => {
      const { agentId: _agent, ...others } = settings;
      return onSave({ ...others, enabled, allowedActions, ...(agentId !== undefined && { agentId }) });
    },
    { errors: unifiedTodoErrors, onClose },
  );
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
    </FormDialog>
  );
}
