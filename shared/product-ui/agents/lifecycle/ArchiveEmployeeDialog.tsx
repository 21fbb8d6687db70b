/*
 * Archives a digital employee once the consequences have been loaded. The query brings the direct
 * reports, the candidates to take them over, the number of active executions and whether the user
 * can resolve the matter. If there are reports, the user has to pick a successor or explicitly
 * none, and that choice is sent with the archive request.
 */
import type { Agent, DigitalEmployeeArchiveResolution } from "@corvane/client-sdk/agents/workers.ts";
import { useState } from "react";
import { Alert } from "../../components/feedback/Alert.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Skeleton } from "../../components/feedback/Skeleton.tsx";
import { Combobox } from "../../components/forms/Combobox.tsx";
import { Field } from "../../components/forms/Field.tsx";
import { ListRow } from "../../components/lists/ListRow.tsx";
import { FormDialog } from "../../components/overlays/FormDialog.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useWriteForm } from "../../data/useWriteForm.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { AgentAvatar } from "../AgentAvatar.tsx";
import { workerChoices } from "../choices.tsx";
import { AGENTS, useAgentsScreen } from "../context.ts";
import { ARCHIVE_ERRORS } from "../errors.ts";
import { agentsWrite } from "../writes.ts";

interface ArchiveEmployeeDialogProps {
  readonly employee: Agent;
  readonly onArchived: (() => void) | undefined;
  readonly onClose: () => void;
}

/**
 * Shares the list of choices with worker ids, so it must never equal one of them.
 */
const NO_SUPERVISOR = "none";

/** Asks who takes over the employee's direct reports. */
export function ArchiveEmployeeDialog({ employee, onArchived, onClose }: ArchiveEmployeeDialogProps) {
  const t = useTranslate();
  const { api } = useAgentsScreen();
  // The employee's id is part of the key, which keeps one employee's impact apart from another's.
  const impact = useQuery({
    key: [AGENTS, "archive-impact", employee.id],
    load: () => api.loadArchiveImpact(employee.id),
  });
  // Undefined means that nothing has been chosen yet, which differs from choosing to have no
  // supervisor.
  const [successor, setSuccessor] = useState<string>();
  // The defaults apply until the impact is loaded. They look harmless, with no reports and
  // canResolve true, so the submit button also checks impact.data itself. Once loaded, the version
  // from the impact replaces the one in the prop.
  const {
    version = employee.version,
    reports = [],
    activeExecutions = 0,
    canResolve = true,
  } = impact.data ?? {};

  // Returns undefined when there is nothing to hand over. Otherwise it lists every loaded report
  // with its version: choosing a worker w7 gives REASSIGN with w7 as supervisor, choosing none
  // gives CLEAR with no supervisor id.
  function resolution(): DigitalEmployeeArchiveResolution | undefined {
    if (reports.length === 0 || successor === undefined) return undefined;
    const seen = reports.map((report) => ({ id: report.id, version: report.version }));
    return successor === NO_SUPERVISOR
      ? { action: "CLEAR", reports: seen }
      : { action: "REASSIGN", reports: seen, supervisorWorkerId: successor };
  }
  // The resolution is worked out at submit, from the choice made by then. Where onArchived is
  // undefined, then simply passes the result through.
  const form = useWriteForm(
    () => api.archive(employee.id, version, "DIGITAL_EMPLOYEE", resolution()).then(onArchived),
    { ...agentsWrite, successMessage: t("digitalEmployees.notice.deleted"), errors: ARCHIVE_ERRORS, onClose },
  );

  // Submitting waits for the impact, the right to resolve and, if there are reports, a choice.
  // Active executions only bring up a warning and don't disable the button.
  return (
    <FormDialog
      {...form}
      title={t("agents.controls.archiveTitle", { name: employee.name })}
      description={t("agents.controls.archiveHint")}
      submitLabel={t("agents.controls.archive")}
      submitDisabled={!impact.data || !canResolve || (reports.length > 0 && successor === undefined)}
    >
      <AsyncView query={impact} errors={ARCHIVE_ERRORS} skeleton={<Skeleton />}>
        {({ supervisorCandidates }) => (
          <div className="grid gap-3">
            {activeExecutions > 0 && (
              <Alert tone="warning">{t("digitalEmployees.notice.archiveActiveFailed")}</Alert>
            )}
            {!canResolve && <Alert>{t("digitalEmployees.archive.forbidden")}</Alert>}
            {reports.length > 0 && (
              <>
                <p>{t("digitalEmployees.archive.required")}</p>
                <ul className="max-h-48 overflow-y-auto rounded-lg border border-line p-1">
                  {reports.map((report) => (
                    <li key={report.id}>
                      <ListRow
                        leading={<AgentAvatar agent={report} size="small" />}
                        title={report.name}
                        meta={report.roleTitle}
                        onOpen={undefined}
                      />
                    </li>
                  ))}
                </ul>
                <Field label={t("digitalEmployees.archive.successor")}>
                  <Combobox
                    value={successor}
                    onValueChange={setSuccessor}
                    choices={[
                      { value: NO_SUPERVISOR, label: t("digitalEmployees.team.noSupervisor") },
                      ...workerChoices(supervisorCandidates),
                    ]}
                  />
                </Field>
              </>
            )}
          </div>
        )}
      </AsyncView>
    </FormDialog>
  );
}
