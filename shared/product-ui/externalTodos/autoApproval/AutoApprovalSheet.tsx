import type {
  AutoApprovalEntry,
  AutoApprovalMutation,
  AutoApprovalRun,
  AutoApprovalScanResult,
  AutoApprovalScanSummary,
  AutoApprovalSettings,
} from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import {
  assignEntriesToWorkflows,
  autoApprovalStage,
  judgmentView,
  simpleDecisionCombinator,
  unavailableMessage,
} from "@corvane/client-sdk/externalTodos/autoApprovalRules.ts";
import type { ExternalTodo } from "@corvane/client-sdk/externalTodos/records.ts";
import type { Formatter, Translate } from "@corvane/localization";
import Plus from "lucide-react/icons/plus";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { NumberedPagination } from "../../components/lists/NumberedPagination.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { errorMessage } from "../../data/errorMessage.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { autoApprovalErrors as errors } from "./errors.ts";
import { Question } from "./Questions.tsx";
import { newEntry, RuleDialog } from "./RuleDialog.tsx";
import { AUTO_APPROVAL_KEY, type AutoApprovalSource } from "./source.ts";

const PAGE_SIZE = 10;

function scanText(summary: AutoApprovalScanSummary, t: Translate, format: Formatter): string {
  const { total, approved, rejected, unapproved, unmatched, observed } = summary;
  const text = t("autoApproval.scanSummary", {
    total: format.number(total),
    handled: format.number(approved + rejected),
    approved: format.number(approved),
    rejected: format.number(rejected),
    unapproved: format.number(unapproved),
    unmatched: format.number(unmatched),
  });
  return observed ? `${text} ${t("autoApproval.observedCount", { count: observed })}` : text;
}

function Run({ run }: { readonly run: AutoApprovalRun }) {
  const t = useTranslate();
  const format = useFormat();
  const { tone, message } = judgmentView(run);
  const { stage, action } = autoApprovalStage(run.status);
  const needsPerson = stage === "person" && action;
  return (
    <li className="border-b border-line py-2.5 last:border-0">
      <div className="flex items-baseline gap-2">
        <span className="min-w-0 grow truncate font-medium">{run.title}</span>
        <Badge tone={needsPerson ? "warning" : tone}>
          {needsPerson ? t(`autoApproval.needs.${action}`) : t(message)}
        </Badge>
        <span className="shrink-0 text-sm text-muted">{format.relativeTime(run.startedAt)}</span>
      </div>
      {run.judgments.map(({ requirementId, text, result, reason }) => (
        <p key={requirementId} className="text-sm text-muted">
          {t(`autoApproval.check.${result}`)} {text} {reason}
        </p>
      ))}
    </li>
  );
}

/** The rule as a sentence. */
function ruleText(
  { requirements, decisionRules }: AutoApprovalEntry,
  t: Translate,
  format: Formatter,
): string {
  const isAny = simpleDecisionCombinator(requirements, decisionRules) === "or";
  return t("autoApproval.ruleText", {
    requirements: format.list(requirements.map(({ text }) => text)),
    mode: t(isAny ? "autoApproval.any" : "autoApproval.all"),
    decision: t(`autoApproval.decision.${decisionRules[0]?.action ?? "HUMAN"}`),
  });
}

function System({
  settings,
  source,
  todos,
}: {
  readonly settings: AutoApprovalSettings;
  readonly source: AutoApprovalSource;
  readonly todos: readonly ExternalTodo[];
}) {
  const t = useTranslate();
  const format = useFormat();
  const { applicationId, systemName, version, enabled, entries, sourceEntries, lastScan } = settings;
  const [edited, setEdited] = useState<AutoApprovalEntry>();
  const [scanned, setScanned] = useState<AutoApprovalScanResult>();
  const [page, setPage] = useState(1);
  const save = (change: Partial<AutoApprovalMutation>) =>
    source.updateAutoApproval(applicationId, version, {
      enabled,
      scanIntervalMinutes: settings.scanIntervalMinutes,
      entries,
      ...change,
    });
  const update = useMutation(save, { invalidates: [[AUTO_APPROVAL_KEY]], errors });
  const scan = useMutation(() => source.scanAutoApproval(applicationId), {
    invalidates: [[AUTO_APPROVAL_KEY], ["today", "todos"]],
    errors,
    onSuccess: setScanned,
  });
  const activity = (section: "RUNS" | "QUESTIONS", at: number) => ({
    key: [AUTO_APPROVAL_KEY, "activity", applicationId, section, at] as const,
    keepPrevious: true,
    load: () => source.getAutoApprovalActivity(applicationId, { section, page: at, pageSize: PAGE_SIZE }),
  });
  const questions = useQuery(activity("QUESTIONS", 1));
  const runs = useQuery(activity("RUNS", page));
  const replace = (entry: AutoApprovalEntry) =>
    entries.some(({ id }) => id === entry.id)
      ? entries.map((each) => (each.id === entry.id ? entry : each))
      : [...entries, entry];
  const asked = questions.data?.items.flatMap(({ question }) => question ?? []) ?? [];
  const shownScan = scanned ?? lastScan;
  const offered = sourceEntries.filter(({ workflows }) => workflows.length > 0);
  return (
    <div className="grid gap-6">
      {settings.unavailableReason && (
        <Alert tone="warning">{t(unavailableMessage(settings.unavailableReason))}</Alert>
      )}
      {asked.length > 0 && (
        <Section title={t("autoApproval.questions")}>
          <ul className="grid gap-2">
            {asked.map((question) => (
              <Question key={question.requestId} question={question} source={source} />
            ))}
          </ul>
        </Section>
      )}
      <SettingsSection
        title={systemName}
        {...(shownScan && {
          description:
            "failure" in shownScan
              ? errorMessage(new Error(shownScan.failure), errors, t)
              : scanText(shownScan, t, format),
        })}
        actions={
          <>
            <Button busy={scan.isPending} disabled={!enabled} onClick={() => scan.mutate()}>
              {t("autoApproval.scan")}
            </Button>
            <Button icon={Plus} onClick={() => setEdited(newEntry())}>
              {t("autoApproval.addRule")}
            </Button>
          </>
        }
      >
        <SettingsRow label={t("autoApproval.enabled")} description={t("autoApproval.enabledDescription")}>
          <Switch
            checked={enabled}
            disabled={update.isPending}
            onCheckedChange={(next) => update.mutate({ enabled: next })}
          />
        </SettingsRow>
        {entries.map((entry) => (
          <SettingsRow
            key={entry.id}
            label={format.list(entry.workflows.map(({ name }) => name)) || entry.name}
            description={ruleText(entry, t, format)}
          >
            <Switch
              checked={entry.workflowEnabled}
              disabled={update.isPending}
              onCheckedChange={(workflowEnabled) =>
                update.mutate({ entries: replace({ ...entry, workflowEnabled }) })
              }
            />
            <ActionMenu>
              <DropdownMenuItem onSelect={() => setEdited(entry)}>{t("autoApproval.edit")}</DropdownMenuItem>
              <DropdownMenuItem
                dangerous
                onSelect={() => update.mutate({ entries: entries.filter((each) => each !== entry) })}
              >
                {t("common.delete")}
              </DropdownMenuItem>
            </ActionMenu>
          </SettingsRow>
        ))}
        {offered
          .filter(({ id }) => !entries.some((entry) => entry.id === id))
          .map((entry) => (
            <SettingsRow
              key={entry.id}
              label={format.list(entry.workflows.map(({ name }) => name))}
              description={ruleText(entry, t, format)}
            >
              <Button
                disabled={update.isPending}
                onClick={() =>
                  update.mutate({
                    entries: [...assignEntriesToWorkflows(entries, [entry], entry.workflows, false)],
                  })
                }
              >
                {t("autoApproval.useOffered")}
              </Button>
            </SettingsRow>
          ))}
      </SettingsSection>
      <Section title={t("autoApproval.activity")}>
        <AsyncView
          query={runs}
          errors={errors}
          empty={<p className="text-muted">{t("autoApproval.noActivity")}</p>}
        >
          {({ items, total }) => (
            <>
              <ul>
                {items.map((run) => (
                  <Run key={run.id} run={run} />
                ))}
              </ul>
              {total > PAGE_SIZE && (
                <NumberedPagination
                  page={page}
                  pageSize={PAGE_SIZE}
                  pageSizes={[]}
                  total={total}
                  onChange={(paging) => setPage(paging.page)}
                />
              )}
            </>
          )}
        </AsyncView>
      </Section>
      {edited && (
        <RuleDialog
          entry={edited}
          settings={settings}
          source={source}
          todos={todos.filter((todo) => todo.applicationId === applicationId)}
          onSave={async (entry) => {
            if (!(await update.run({ entries: replace(entry) }))) throw new Error("AUTO_APPROVAL_NOT_SAVED");
          }}
          onClose={() => setEdited(undefined)}
        />
      )}
    </div>
  );
}

interface AutoApprovalSheetProps {
  readonly source: AutoApprovalSource;
  readonly todos: readonly ExternalTodo[];
  readonly onClose: () => void;
}

/** A member's rules by which an agent decides on their to-dos, what it asks and what it has done. */
export function AutoApprovalSheet({ source, todos, onClose }: AutoApprovalSheetProps) {
  const t = useTranslate();
  const overview = useQuery({ key: [AUTO_APPROVAL_KEY, "overview"], load: source.getAutoApprovals });
  return (
    <Sheet
      size="large"
      title={t("autoApproval.title")}
      description={t("autoApproval.description")}
      onClose={onClose}
    >
      <AsyncView query={overview} errors={errors}>
        {({ applications }) => (
          <div className="grid gap-8">
            {applications.length === 0 && <p className="text-muted">{t("autoApproval.noSystems")}</p>}
            {applications.map((settings) => (
              <System key={settings.applicationId} settings={settings} source={source} todos={todos} />
            ))}
          </div>
        )}
      </AsyncView>
    </Sheet>
  );
}
