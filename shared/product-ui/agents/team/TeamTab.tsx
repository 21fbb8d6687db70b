/*
 * Lets a user see and change a worker's place in the team: its supervisor, its delegation policy
 * and its direct reports, with the delegation limits below. Names and rows come from the directory
 * in data, while the people who can be picked come from the editor options. Each control sends a
 * partial change through one shared mutation, so a write in progress locks them all. No local copy
 * of the selection is kept; what is shown follows the worker passed in.
 */
import { DELEGATION_POLICIES } from "@corvane/client-sdk/agents/workers.ts";
import Plus from "lucide-react/icons/plus";
import X from "lucide-react/icons/x";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { PageBody } from "../../components/layout/Page.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { ListRow } from "../../components/lists/ListRow.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { AgentAvatar } from "../AgentAvatar.tsx";
import { supervisorChoices, workerChoices } from "../choices.tsx";
import { may, useAgentsScreen, useEditorOptions, workerRoute, type WorkerTabProps } from "../context.ts";
import { updateWorker, type WorkerDraft } from "../form/draft.ts";
import { WorkerStatus } from "../status.tsx";
import { useWrite } from "../writes.ts";
import { DelegationSection } from "./DelegationSection.tsx";

export function TeamTab({ worker, data }: WorkerTabProps) {
  const t = useTranslate();
  const { api, navigate } = useAgentsScreen();
  const mayUpdate = may(worker, "UPDATE");
  // Empty until the options have loaded. The supervisor list then still offers the empty choice
  // and the current supervisor, because those do not come from here.
  const workers = useEditorOptions(worker.id).data?.workers ?? [];
  const update = useWrite((change: Partial<WorkerDraft>) => updateWorker(api, worker, change), {
    successMessage: t("agents.notice.updated"),
  });
  // Locking during a write matters for the reports: each change sends the full list built from the
  // current worker, so a second change made from the same list would undo the first.
  const isLocked = !mayUpdate || update.isPending;
  const reportIds = worker.directReportWorkerIds;
  // An id without an entry in the directory gets no row, but it stays in reportIds. Adding or
  // removing another report therefore sends it along and does not drop it.
  const reports = data.directoryWorkers.filter(({ id }) => reportIds.includes(id));
  // Undefined when there is no supervisor or when the directory does not hold it. In the second
  // case the id may match none of the choices, and the placeholder speaks of a hidden supervisor.
  const supervisor = data.directoryWorkers.find(({ id }) => id === worker.supervisorWorkerId);
  // The current supervisor is left out because it is put in front separately and would otherwise
  // be listed twice. Direct reports are left out so that two workers cannot be picked as each
  // other's supervisor.
  const supervisors = supervisorChoices(
    workers.filter(({ id }) => id !== supervisor?.id && !reportIds.includes(id)),
  );
  // A new report needs the UPDATE right on that worker too, not just on this one. The supervisor
  // is compared by the id on the worker, so it is excluded even when the directory has no entry
  // for it.
  const candidates = workers.filter(
    (each) => may(each, "UPDATE") && each.id !== worker.supervisorWorkerId && !reportIds.includes(each.id),
  );

  // Choosing the empty supervisor sends clearSupervisor, not an empty id. Report changes send the
  // whole list: with a and b present, adding c sends a, b, c, and removing a sends b.
  return (
    <PageBody narrow>
      <SettingsSection title={t("digitalEmployees.team.title")}>
        <SettingsRow label={t("digitalEmployees.team.supervisor")}>
          <Combobox
            disabled={isLocked}
            value={worker.supervisorWorkerId ?? ""}
            placeholder={t("digitalEmployees.team.hiddenSupervisor")}
            choices={[
              { value: "", label: t("digitalEmployees.team.noSupervisor") },
              ...workerChoices(supervisor ? [supervisor] : []),
              ...supervisors,
            ]}
            onValueChange={(id) => update.mutate(id ? { supervisorWorkerId: id } : { clearSupervisor: true })}
          />
        </SettingsRow>
        <SettingsRow
          label={t("digitalEmployees.team.policy")}
          description={t(`digitalEmployees.team.policyHint.${worker.delegationPolicy}`)}
        >
          <Select
            disabled={isLocked}
            value={worker.delegationPolicy}
            choices={DELEGATION_POLICIES.map((value) => ({
              value,
              label: t(`digitalEmployees.team.policy.${value}`),
            }))}
            onValueChange={(delegationPolicy) => update.mutate({ delegationPolicy })}
          />
        </SettingsRow>
      </SettingsSection>
      <Section
        title={t("digitalEmployees.team.reports")}
        actions={
          mayUpdate && (
            <Combobox
              aria-label={t("digitalEmployees.team.addReport")}
              disabled={isLocked}
              value={undefined}
              choices={workerChoices(candidates)}
              onValueChange={(id) => update.mutate({ directReportWorkerIds: [...reportIds, id] })}
              trigger={
                <Button size="compact" icon={Plus}>
                  {t("digitalEmployees.team.addReport")}
                </Button>
              }
            />
          )
        }
      >
        <div className="rounded-lg border border-line p-1">
          {reports.length === 0 && (
            <p className="px-3 py-3 text-muted">{t("digitalEmployees.team.noReports")}</p>
          )}
          {reports.map((report) => (
            <ListRow
              key={report.id}
              leading={<AgentAvatar agent={report} />}
              title={report.name}
              description={report.roleTitle || report.description}
              meta={<WorkerStatus worker={report} />}
              actions={
                mayUpdate && (
                  <IconButton
                    size="compact"
                    icon={X}
                    label={t("permissions.remove", { name: report.name })}
                    disabled={isLocked}
                    onClick={() =>
                      update.mutate({ directReportWorkerIds: reportIds.filter((id) => id !== report.id) })
                    }
                  />
                )
              }
              onOpen={() => navigate(workerRoute(report))}
            />
          ))}
        </div>
      </Section>
      <DelegationSection worker={worker} />
    </PageBody>
  );
}
