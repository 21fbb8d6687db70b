/*
 * Lets a member manage the rules of automatic approval for each connected system.
 * `AutoApprovalSheet` loads the overview and renders one `System` for each application; that
 * component saves changes, starts scans, lists open questions and rules, and shows the activity.
 * Changes go through one `update` mutation, which sends the full settings together with the
 * version they were loaded with. Nothing is altered locally: after a save the queries are
 * invalidated, and the new settings arrive as props. Local state covers only the rule being edited
 * and the latest scan result.
 */
import type {
  AutoApprovalEntry,
  AutoApprovalMutation,
  AutoApprovalScanResult,
  AutoApprovalScanSummary,
  AutoApprovalSettings,
} from "@corvane/client-sdk/externalTodos/autoApproval.ts";
import {
  assignEntriesToWorkflows,
  unavailableMessage,
} from "@corvane/client-sdk/externalTodos/autoApprovalRules.ts";
import { ruleText } from "@corvane/client-sdk/externalTodos/ruleText.ts";
import type { Formatter, Translate } from "@corvane/localization";
import Plus from "lucide-react/icons/plus";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { AsyncView } from "../../components/feedback/AsyncView.tsx";
import { Select } from "../../components/forms/Select.tsx";
import { Switch } from "../../components/forms/Switch.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { ActionMenu } from "../../components/overlays/ActionMenu.tsx";
import { DropdownMenuItem } from "../../components/overlays/DropdownMenu.tsx";
import { Sheet } from "../../components/overlays/Sheet.tsx";
import { useConfirmDeletion } from "../../components/overlays/useConfirm.tsx";
import { errorMessage } from "../../data/errorMessage.ts";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { Activity } from "./Activity.tsx";
import { autoApprovalErrors as errors } from "./errors.ts";
import { Question } from "./Questions.tsx";
import { newEntry, RuleDialog } from "./RuleDialog.tsx";
import { AUTO_APPROVAL_KEY, type AutoApprovalSource } from "./source.ts";

/**
 * Only this many questions are requested, from the first page, and there is no pager for more.
 */
const QUESTIONS = 10;
/**
 * Counted in minutes, like every interval here.
 */
const HOUR = 60;
/**
 * The offered choices run from 5 to 1440 minutes. The Select merges in the stored interval and
 * sorts the result, so a stored 45 appears between 30 and 60 instead of leaving the Select without
 * a matching choice.
 */
const INTERVALS = [5, 15, 30, HOUR, 4 * HOUR, 24 * HOUR];

/**
 * Puts the counts of a scan into one sentence. The handled count is derived: 7 approved and 2
 * rejected give 9.
 */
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
  // A count of zero, or none at all, leaves the second sentence out.
  return observed ? `${text} ${t("autoApproval.observedCount", { count: observed })}` : text;
}

/**
 * The part of the sheet for one application. Besides the member's own `entries` it lists those
 * `sourceEntries` whose id is not among them yet. Using one that names workflows saves it at once
 * through `assignEntriesToWorkflows`. One without workflows is copied under a new id and opened in
 * the dialog, so the offer itself remains in the list and can be used again.
 */
function System({
  settings,
  source,
  onOpenTodo,
}: Pick<AutoApprovalSheetProps, "source" | "onOpenTodo"> & { readonly settings: AutoApprovalSettings }) {
  const t = useTranslate();
  const format = useFormat();
  const { applicationId, systemName, version, enabled, entries, sourceEntries, lastScan } = settings;
  const { scanIntervalMinutes } = settings;
  // Undefined means that the dialog is closed. A new rule, an existing one and a copied offer all
  // open it through this state.
  const [edited, setEdited] = useState<AutoApprovalEntry>();
  // Holds the result of a scan started here, which then takes precedence over `lastScan` from the
  // settings.
  const [scanned, setScanned] = useState<AutoApprovalScanResult>();
  // Callers name only what they change, and the current values fill in the rest. Switching the
  // system off sends `enabled: false` along with the present interval and entries. The spread has
  // to come last, or the current values would overwrite the change.
  const save = (change: Partial<AutoApprovalMutation>) =>
    source.updateAutoApproval(applicationId, version, {
      enabled,
      scanIntervalMinutes,
      entries,
      ...change,
    });
  // The keys of the overview, the questions and the activity all start with `AUTO_APPROVAL_KEY`.
  // The refetched overview also brings the version that the next save has to send.
  const update = useMutation(save, { invalidates: [[AUTO_APPROVAL_KEY]], errors });
  // A scan can decide to-dos, so the list of today's to-dos is invalidated as well as the data of
  // this sheet.
  const scan = useMutation(() => source.scanAutoApproval(applicationId), {
    invalidates: [[AUTO_APPROVAL_KEY], ["today", "todos"]],
    errors,
    onSuccess: setScanned,
  });
  // Uses the same endpoint as the activity, but asks for the section with the questions.
  const questions = useQuery({
    key: [AUTO_APPROVAL_KEY, "questions", applicationId],
    load: () =>
      source.getAutoApprovalActivity(applicationId, { section: "QUESTIONS", page: 1, pageSize: QUESTIONS }),
  });
  // A rule is called after its workflows. Its own name is used only when it has none, as with a
  // general offer.
  const nameOf = (entry: AutoApprovalEntry) =>
    format.list(entry.workflows.map(({ name }) => name)) || entry.name;
  const confirmDeletion = useConfirmDeletion();
  async function remove(entry: AutoApprovalEntry): Promise<void> {
    // Comparing by identity works because the entry comes from the very array that this closure
    // filters, even after waiting for the confirmation.
    if (await confirmDeletion(t("autoApproval.deleteTitle", { name: nameOf(entry) })))
      update.mutate({ entries: entries.filter((each) => each !== entry) });
  }
  // Returns a new array and leaves `entries` as it was. With rules a and b, an edited b takes its
  // old place, while an unknown c goes to the end, so editing and adding can share one path.
  const replace = (entry: AutoApprovalEntry) =>
    entries.some(({ id }) => id === entry.id)
      ? entries.map((each) => (each.id === entry.id ? entry : each))
      : [...entries, entry];
  // Items without a question drop out, since an empty array adds nothing in `flatMap`. While the
  // query is loading or has failed, the result is empty and the section stays hidden.
  const asked = questions.data?.items.flatMap(({ question }) => question ?? []) ?? [];
  const shownScan = scanned ?? lastScan;
  // Whole hours are told in hours and all else in minutes: 240 becomes 4 hours, while 90 stays 90
  // minutes.
  const intervalText = (minutes: number) =>
    minutes % HOUR === 0
      ? t("autoApproval.everyHours", { count: minutes / HOUR })
      : t("autoApproval.everyMinutes", { count: minutes });
  return (
    <div className="grid gap-6">
      {settings.unavailableReason && (
        <Alert tone="warning">{t(unavailableMessage(settings.unavailableReason))}</Alert>
      )}
      {asked.length > 0 && (
        <Section title={t("autoApproval.questions")}>
          <ul className="grid gap-2">
            {asked.map((question) => (
              <Question
                key={question.requestId}
                question={question}
                source={source}
                onOpenTodo={onOpenTodo}
              />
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
        <SettingsRow label={t("autoApproval.interval")} description={t("autoApproval.intervalDescription")}>
          <Select
            className="w-44"
            disabled={update.isPending}
            value={String(scanIntervalMinutes)}
            onValueChange={(minutes) => update.mutate({ scanIntervalMinutes: Number(minutes) })}
            choices={[...new Set([...INTERVALS, scanIntervalMinutes])]
              .toSorted((one, other) => one - other)
              .map((minutes) => ({ value: String(minutes), label: intervalText(minutes) }))}
          />
        </SettingsRow>
        {entries.map((entry) => (
          <SettingsRow key={entry.id} label={nameOf(entry)} description={ruleText(entry, t, format)}>
            <Switch
              checked={entry.workflowEnabled}
              disabled={update.isPending}
              onCheckedChange={(workflowEnabled) =>
                update.mutate({ entries: replace({ ...entry, workflowEnabled }) })
              }
            />
            <ActionMenu>
              <DropdownMenuItem onSelect={() => setEdited(entry)}>{t("autoApproval.edit")}</DropdownMenuItem>
              <DropdownMenuItem dangerous onSelect={() => void remove(entry)}>
                {t("common.delete")}
              </DropdownMenuItem>
            </ActionMenu>
          </SettingsRow>
        ))}
        {sourceEntries
          .filter(({ id }) => !entries.some((entry) => entry.id === id))
          .map((entry) => (
            <SettingsRow
              key={entry.id}
              label={nameOf(entry) || t("autoApproval.template")}
              description={ruleText(entry, t, format)}
            >
              <Button
                disabled={update.isPending}
                onClick={() =>
                  // One without workflows of its own is for those that the member chooses.
                  entry.workflows.length === 0
                    ? setEdited({ ...entry, id: crypto.randomUUID() })
                    : update.mutate({
                        entries: [...assignEntriesToWorkflows(entries, [entry], entry.workflows, false)],
                      })
                }
              >
                {t("autoApproval.useOffered")}
              </Button>
            </SettingsRow>
          ))}
      </SettingsSection>
      <Activity applicationId={applicationId} source={source} onOpenTodo={onOpenTodo} />
      {edited && (
        <RuleDialog
          entry={edited}
          applicationId={applicationId}
          source={source}
          onSave={async (entry) => {
            // Uses `run` because the outcome has to be awaited here. A falsy result becomes a
            // rejection, so that the dialog can tell a failed save from a completed one.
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
  /**
   * Passed down to both the questions and the activity, which link to single to-dos.
   */
  readonly onOpenTodo: (todoId: string) => void;
  readonly onClose: () => void;
}

/** A member's rules by which an agent decides on their to-dos, what it asks and what it has done. */
export function AutoApprovalSheet({ source, onOpenTodo, onClose }: AutoApprovalSheetProps) {
  const t = useTranslate();
  // The method is handed over without its object, so a source has to implement it without relying
  // on `this`.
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
              <System
                key={settings.applicationId}
                settings={settings}
                source={source}
                onOpenTodo={onOpenTodo}
              />
            ))}
          </div>
        )}
      </AsyncView>
    </Sheet>
  );
}
