/*
 * Puts the guardrails page together: the freeze controls, the load failure notice and the tabs for
 * approvals, rules and freezes. The lists come from one query and the execution location from
 * another, so either can fail without the other. The page itself holds what has to outlast a
 * switch of tabs, namely the rule edit, the picked tab and the open freeze dialog.
 */
import type { ExecutionLocationPolicy } from "@corvane/client-sdk/runtimeIdentity/records.ts";
import type { GovernanceApproval, GovernanceIncident } from "@corvane/client-sdk/governance/approvals.ts";
import type { GuardrailPolicy } from "@corvane/client-sdk/governance/guardrails.ts";
import OctagonX from "lucide-react/icons/octagon-x";
import RefreshCw from "lucide-react/icons/refresh-cw";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { LoadingState } from "../../components/feedback/AsyncView.tsx";
import { Page, PageHeader } from "../../components/layout/Page.tsx";
import { Tabs } from "../../components/layout/Tabs.tsx";
import type { AsyncState } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import type { GovernanceApi } from "../api.ts";
import { Approvals } from "./Approvals.tsx";
import { FreezeDialog, Freezes } from "./Freezes.tsx";
import { CrossComputerSetting, Rules } from "./Rules.tsx";
import { useRuleEdit } from "./useRuleEdit.ts";

/**
 * What one query delivers for the tabs. Order matters in two of the lists: the first policy is the
 * one that gets edited, and the first incident tells whether a freeze is on.
 */
export interface Guardrails {
  readonly policies: readonly GuardrailPolicy[];
  readonly approvals: readonly GovernanceApproval[];
  readonly incidents: readonly GovernanceIncident[];
}

/**
 * Holds no state: the caller supplies the text and what a retry does. The page shows it apart from
 * the tabs, so both are on screen when the query reports an error and still has data.
 */
export function GuardrailsLoadFailure({
  message,
  onRetry,
}: {
  readonly message: string;
  readonly onRetry: () => void;
}) {
  const t = useTranslate();
  return (
    <Alert
      title={t("guardrails.loadFailed")}
      className="mx-6 mb-3"
      action={
        <Button size="compact" onClick={onRetry}>
          {t("common.retry")}
        </Button>
      }
    >
      {message}
    </Alert>
  );
}

interface ProductGuardrailsPageProps {
  readonly api: GovernanceApi;
  readonly query: AsyncState<Guardrails>;
  /**
   * Needed even when `query` has failed: without its data and with nothing pending, the page still
   * shows the cross-computer setting, which depends on this state alone.
   */
  readonly location: AsyncState<ExecutionLocationPolicy>;
  readonly isOnlyAdministrator: boolean;
  /** For the reason of a decision. Names the account and the workspace. */
  readonly draftKey: string;
}

export function ProductGuardrailsPage({
  api,
  query,
  location,
  isOnlyAdministrator,
  draftKey,
}: ProductGuardrailsPageProps) {
  const t = useTranslate();
  // Undefined until somebody picks a tab. From then on the pick wins over the computed one.
  const [chosenTab, setTab] = useState<"approvals" | "rules" | "freezes">();
  // Undefined means that no dialog is open.
  const [operation, setOperation] = useState<"freeze" | "resolve">();
  const { data } = query;
  // Called here because `Rules` is mounted only while its tab is shown, so component state kept
  // there would be lost on a switch. The policy is undefined while the data loads and when there
  // are no policies.
  const edit = useRuleEdit(api, data?.policies[0]);
  const [firstApprovals, setFirstApprovals] = useState<number>();
  // Stores the number of approvals from the first data that arrives. Setting state during render
  // makes React render again at once, and the check for undefined keeps that from repeating. A
  // count of 0 is stored too, so it also ends the check.
  if (data && firstApprovals === undefined) setFirstApprovals(data.approvals.length);
  // Uses the first count and not the current one, so that the tab doesn't change by itself. With 2
  // approvals at first, deciding both leaves the administrator on that tab. With 0 at first, the
  // page opens on the rules and stays there when an approval arrives later.
  const tab = chosenTab ?? (firstApprovals ? "approvals" : "rules");
  // With no incidents this is undefined, which counts as not frozen. The header then offers a
  // freeze, and while the latest incident is frozen an alert with the way to lift it takes that
  // button's place.
  const [latest] = data?.incidents ?? [];
  return (
    <Page>
      <PageHeader
        title={t("settings.guardrails")}
        description={t("guardrails.description")}
        actions={
          <>
            <IconButton
              icon={RefreshCw}
              label={t("common.refresh")}
              busy={query.isFetching}
              onClick={() => {
                // The two states come from separate queries, so both have to be fetched again. The
                // button's busy mark follows this one only.
                query.refetch();
                location.refetch();
              }}
            />
            {data && !latest?.frozen && (
              <Button icon={OctagonX} tone="danger" onClick={() => setOperation("freeze")}>
                {t("guardrails.freeze")}
              </Button>
            )}
          </>
        }
      />
      {latest?.frozen && (
        <Alert
          title={t("guardrails.frozen")}
          className="mx-6 mb-3"
          action={<Button onClick={() => setOperation("resolve")}>{t("guardrails.lift")}</Button>}
        >
          {latest.evidence}
        </Alert>
      )}
      {query.error !== undefined && query.error !== null && (
        <GuardrailsLoadFailure message={t("settings.guardrailsUnavailable")} onRetry={query.refetch} />
      )}
      {!data && !query.isPending && (
        <div className="mx-6 shrink-0 rounded-lg border border-line bg-surface">
          <CrossComputerSetting api={api} location={location} />
        </div>
      )}
      {query.isPending && <LoadingState />}
      {data && (
        <Tabs
          aria-label={t("settings.guardrails")}
          value={tab}
          onValueChange={setTab}
          tabs={[
            {
              value: "approvals",
              label: t("guardrails.tab.approvals"),
              count: data.approvals.length || undefined,
            },
            { value: "rules", label: t("guardrails.tab.rules") },
            { value: "freezes", label: t("guardrails.tab.freezes") },
          ]}
        >
          {tab === "approvals" && <Approvals api={api} approvals={data.approvals} draftKey={draftKey} />}
          {tab === "rules" && (
            <Rules
              api={api}
              policies={data.policies}
              location={location}
              isOnlyAdministrator={isOnlyAdministrator}
              edit={edit}
            />
          )}
          {tab === "freezes" && <Freezes incidents={data.incidents} />}
        </Tabs>
      )}
      {operation && <FreezeDialog api={api} operation={operation} onClose={() => setOperation(undefined)} />}
    </Page>
  );
}
