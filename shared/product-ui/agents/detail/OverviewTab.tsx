import type { Agent } from "@corvane/client-sdk/agents/workers.ts";
import { plainModelName } from "@corvane/client-sdk/modelProviders/customConnections.ts";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { Badge } from "../../components/feedback/Badge.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { DescriptionItem, DescriptionList } from "../../components/layout/DescriptionList.tsx";
import { MetricTile } from "../../components/layout/MetricTile.tsx";
import { PageBody } from "../../components/layout/Page.tsx";
import { Section } from "../../components/layout/Section.tsx";
import { PlainText } from "../../components/text/LiteralText.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { AGENTS, may, surfaceOf, useAgentsScreen, type WorkerTabProps } from "../context.ts";
import { WORKER_ERRORS } from "../errors.ts";
import { ownDevice } from "../runtime/choices.ts";
import { WorkerRuntime } from "../runtime/WorkerRuntime.tsx";
import { lastActiveText } from "../status.tsx";
import { BudgetSection } from "./BudgetSection.tsx";
import { TokenUsageSection } from "./TokenUsageSection.tsx";

const HEALTH_TONES = { CONFIGURED: "neutral", HEALTHY: "success", UNAVAILABLE: "danger" } as const;

function ModelHealthCheck({ worker }: { readonly worker: Agent }) {
  const t = useTranslate();
  const format = useFormat();
  const { api } = useAgentsScreen();
  const health = useQuery({
    key: [AGENTS, "health", worker.id, worker.model],
    load: () => api.digitalEmployeeModelHealth(worker.id, false),
  });
  const check = useMutation(() => api.digitalEmployeeModelHealth(worker.id, true), {
    errors: WORKER_ERRORS,
    onSuccess: health.setData,
  });
  const { status, latencyMillis } = health.data ?? {};
  return (
    <>
      {status && (
        <Badge dot tone={HEALTH_TONES[status]}>
          {t(`digitalEmployees.health.${status}`)}
          {latencyMillis !== undefined &&
            ` · ${format.number(latencyMillis, { style: "unit", unit: "millisecond" })}`}
        </Badge>
      )}
      {may(worker, "USE") && (
        <TextButton className="text-sm" disabled={check.isPending} onClick={() => check.mutate()}>
          {t(check.isPending ? "digitalEmployees.health.checking" : "digitalEmployees.health.check")}
        </TextButton>
      )}
    </>
  );
}

export function OverviewTab({ worker, data }: WorkerTabProps) {
  const t = useTranslate();
  const format = useFormat();
  const nameOf = useMemberNames();
  const isEmployee = worker.workerKind === "DIGITAL_EMPLOYEE";
  const {
    succeeded = 0,
    failed = 0,
    averageDurationMillis = 0,
    monthCost = 0,
    monthUnpricedTokens = 0,
  } = data.selectedStatistics ?? {};
  const finished = succeeded + failed;
  const group = isEmployee
    ? data.organizations.find(({ id }) => id === worker.organizationId)
    : data.categories.find(({ id }) => id === worker.categoryId);
  const device = ownDevice(data, worker.runtimeId);
  const owner = nameOf(worker.ownerId, t("permissions.formerMember"));
  const texts = [
    [t("common.description"), isEmployee ? worker.description : ""],
    [t("digitalEmployees.responsibilities"), worker.responsibilities],
    [t("agents.form.instructions"), worker.instructions],
  ] as const;
  return (
    <PageBody narrow>
      {worker.modelResolutionState === "MODEL_RESELECTION_REQUIRED" && (
        <Alert tone="warning">{t("agents.model.reselect")}</Alert>
      )}
      {device?.status === "OFFLINE" && <Alert tone="warning">{t("agents.runtime.offlineHint")}</Alert>}
      <div className="grid grid-cols-4 gap-3">
        <MetricTile label={t("agents.runs.count")} value={format.number(worker.runCount)} />
        <MetricTile
          label={t("agents.runs.successRate")}
          value={finished > 0 ? format.percent(succeeded / finished) : "—"}
        />
        <MetricTile
          label={t("agents.runs.averageDuration")}
          value={averageDurationMillis > 0 ? format.duration(averageDurationMillis) : "—"}
        />
        <MetricTile
          label={t("agents.lastActive")}
          value={worker.lastActivityAt ? lastActiveText(worker.lastActivityAt, t, format) : "—"}
        />
      </div>
      <DescriptionList>
        <DescriptionItem label={t("agents.model.label")}>
          <span className="flex flex-wrap items-center gap-x-3">
            {plainModelName(worker.model ?? t("agents.model.default"))}
            {isEmployee && <ModelHealthCheck worker={worker} />}
          </span>
        </DescriptionItem>
        <DescriptionItem label={t("agents.runtime")}>
          <WorkerRuntime device={device} />
        </DescriptionItem>
        <DescriptionItem label={t(`${surfaceOf(worker.workerKind)}.group`)}>{group?.name}</DescriptionItem>
        <DescriptionItem label={t("permissions.owner")}>{owner}</DescriptionItem>
        <DescriptionItem label={t("common.updatedAt")}>
          <RelativeTime value={worker.updatedAt} />
        </DescriptionItem>
      </DescriptionList>
      {texts.map(
        ([title, text]) =>
          text !== "" && (
            <Section key={title} title={title}>
              <PlainText
                text={text}
                tabIndex={0}
                className="max-h-60 overflow-y-auto rounded-lg bg-fill/60 px-4 py-3"
              />
            </Section>
          ),
      )}
      {may(worker, "MANAGE_PERMISSIONS") && (
        <BudgetSection worker={worker} monthCost={monthCost} monthUnpricedTokens={monthUnpricedTokens} />
      )}
      {isEmployee && <TokenUsageSection worker={worker} />}
    </PageBody>
  );
}
