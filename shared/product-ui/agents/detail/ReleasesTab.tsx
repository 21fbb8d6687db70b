import { agentGovernanceErrorKey } from "@corvane/client-sdk/agents/agentGovernanceErrors.ts";
import type { Agent, AgentRelease } from "@corvane/client-sdk/agents/workers.ts";
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import type { Translate } from "@corvane/localization";
import ChevronDown from "lucide-react/icons/chevron-down";
import ChevronUp from "lucide-react/icons/chevron-up";
import Tag from "lucide-react/icons/tag";
import { useState } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { EmptyState } from "../../components/feedback/EmptyState.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { DescriptionItem, DescriptionList } from "../../components/layout/DescriptionList.tsx";
import { PageBody } from "../../components/layout/Page.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { PlainText } from "../../components/text/LiteralText.tsx";
import { SettingsRow, SettingsSection } from "../../components/layout/Settings.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { AGENTS, may, useAgentsScreen, type WorkerTabProps } from "../context.ts";
import { TextDialog } from "../TextDialog.tsx";
import { useWrite } from "../writes.ts";

const RELEASED_FIELDS = [
  "model",
  "thinkingLevel",
  "runtimeId",
  "instructions",
  "description",
  "concurrencyLimit",
  "environmentReferences",
  "parameters",
  "toolServerReferences",
] as const;

const differs = (worker: Agent, { configuration }: AgentRelease) =>
  RELEASED_FIELDS.some((field) => JSON.stringify(worker[field]) !== JSON.stringify(configuration[field]));

const governanceError = (error: unknown, t: Translate) =>
  t(agentGovernanceErrorKey(error) ?? "agents.governance.unavailable");

/** Absent where the workspace is not connected to the platform. */
function GovernanceSection({ worker }: { readonly worker: Agent }) {
  const t = useTranslate();
  const { api } = useAgentsScreen();
  const status = useQuery({
    key: [AGENTS, "governance", worker.id],
    load: () => api.ostrelGovernance(worker.id, false),
  });
  const register = useWrite(() => api.ostrelGovernance(worker.id, true), {
    errors: governanceError,
  });
  if (status.isPending || agentGovernanceErrorKey(status.error) === "agents.governance.moduleDisabled")
    return undefined;
  return (
    <SettingsSection title={t("agents.governance.title")}>
      <SettingsRow
        label={t("common.status")}
        error={status.error === undefined ? undefined : governanceError(status.error, t)}
      >
        {status.data?.registered ? (
          <Badge tone="success">{t("agents.governance.registered")}</Badge>
        ) : (
          <Button busy={register.isPending} onClick={() => register.mutate()}>
            {t("agents.governance.register")}
          </Button>
        )}
      </SettingsRow>
    </SettingsSection>
  );
}

function ReleaseRow({
  release,
  onRestore,
}: {
  readonly release: AgentRelease;
  readonly onRestore: (() => void) | undefined;
}) {
  const t = useTranslate();
  const nameOf = useMemberNames();
  const [isOpen, setOpen] = useState(false);
  const { number, changeSummary, publishedBy, createdAt, restoredFromNumber, configuration } = release;
  return (
    <li className="px-4 py-3">
      <div className="flex items-start gap-3">
        <Badge className="mt-0.5">{t("agents.asset.release", { number })}</Badge>
        <div className="min-w-0 grow">
          <p className="whitespace-pre-wrap">{changeSummary}</p>
          <p className="flex flex-wrap gap-x-3 text-sm text-muted">
            <span>{nameOf(publishedBy, t("permissions.formerMember"))}</span>
            <RelativeTime value={createdAt} />
            {restoredFromNumber !== undefined && (
              <span>{t("agents.asset.restoredFrom", { number: restoredFromNumber })}</span>
            )}
          </p>
        </div>
        {onRestore && (
          <Button size="compact" onClick={onRestore}>
            {t("agents.asset.restore")}
          </Button>
        )}
        <IconButton
          size="compact"
          icon={isOpen ? ChevronUp : ChevronDown}
          label={t("agents.asset.showConfiguration")}
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        />
      </div>
      {isOpen && (
        <DescriptionList className="mt-3 rounded-md bg-fill/60 px-3 py-2.5">
          <DescriptionItem label={t("agents.model.label")}>
            {plainModelName(configuration.model ?? t("agents.model.default"))}
          </DescriptionItem>
          <DescriptionItem label={t("common.description")}>{configuration.description}</DescriptionItem>
          <DescriptionItem label={t("agents.form.instructions")}>
            {configuration.instructions && <PlainText text={configuration.instructions} />}
          </DescriptionItem>
        </DescriptionList>
      )}
    </li>
  );
}

export function ReleasesTab({ worker, data: { selectedHistory: releases } }: WorkerTabProps) {
  const t = useTranslate();
  const { api } = useAgentsScreen();
  const [dialog, setDialog] = useState<"publish" | AgentRelease>();
  const mayUpdate = may(worker, "UPDATE");
  const summary = { label: t("agents.asset.summary"), maxLength: 1000, onClose: () => setDialog(undefined) };
  return (
    <PageBody narrow>
      <Section
        title={t("agents.tab.releases")}
        description={t("agents.asset.hint")}
        actions={
          mayUpdate && (
            <Button icon={Tag} onClick={() => setDialog("publish")}>
              {t("agents.asset.publish")}
            </Button>
          )
        }
      >
        {releases[0] && differs(worker, releases[0]) && (
          <Alert tone="info" className="mb-3">
            {t("agents.asset.unreleased")}
          </Alert>
        )}
        {releases.length === 0 ? (
          <EmptyState icon={Tag} title={t("agents.asset.empty")} />
        ) : (
          <ol className="divide-y divide-line rounded-lg border border-line">
            {releases.map((release) => (
              <ReleaseRow
                key={release.id}
                release={release}
                onRestore={mayUpdate && differs(worker, release) ? () => setDialog(release) : undefined}
              />
            ))}
          </ol>
        )}
      </Section>
      {mayUpdate && worker.workerKind === "AGENT" && <GovernanceSection worker={worker} />}
      {dialog === "publish" && (
        <TextDialog
          {...summary}
          title={t("agents.asset.publish")}
          submitLabel={t("agents.asset.publish")}
          successMessage={t("agents.asset.publishSucceeded")}
          onSave={(text) => api.publishRelease(worker.id, worker.version, text)}
        />
      )}
      {typeof dialog === "object" && (
        <TextDialog
          {...summary}
          title={t("agents.asset.restoreTitle", { number: dialog.number })}
          description={t("agents.asset.restoreHint")}
          initialText={dialog.changeSummary}
          submitLabel={t("agents.asset.restore")}
          successMessage={t("agents.asset.restoreSucceeded")}
          onSave={(text) => api.restoreRelease(worker.id, dialog.id, worker.version, text)}
        />
      )}
    </PageBody>
  );
}
