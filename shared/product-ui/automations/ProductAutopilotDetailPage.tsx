import type {
  Automation,
  AutomationDetail,
  AutomationsData,
} from "@corvane/client-sdk/automations/records.ts";
import Play from "lucide-react/icons/play";
import Zap from "lucide-react/icons/zap";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { Badge } from "../components/feedback/Badge.tsx";
import { EmptyState } from "../components/feedback/EmptyState.tsx";
import { DescriptionItem, DescriptionList } from "../components/layout/DescriptionList.tsx";
import { Page, PageBody, PageHeader } from "../components/layout/Page.tsx";
import { Section } from "../components/layout/Section.tsx";
import { Tabs } from "../components/layout/Tabs.tsx";
import { LiteralText } from "../components/text/LiteralText.tsx";
import type { AsyncState } from "../data/useQuery.ts";
import { useFormat, useLocale, useTranslate } from "../i18n/useTranslate.ts";
import { AutomationDialog } from "./AutomationDialog.tsx";
import { AutomationMenu, EnabledSwitch, useRunNow } from "./AutomationMenu.tsx";
import { may } from "./context.ts";
import { draftOf } from "./draft.ts";
import { AutomationProblem } from "./Problem.tsx";
import { RunList } from "./RunList.tsx";
import { StartAccess } from "./StartAccess.tsx";
import { executorName, placeName, startsText } from "./texts.ts";

const TABS = ["runs", "settings", "access"] as const;
type Tab = (typeof TABS)[number];

/** Who does it, when, and when the next time is. */
function Summary({ automation }: { readonly automation: Automation }) {
  const t = useTranslate();
  const format = useFormat();
  const locale = useLocale();
  const { enabled, nextRunAt } = automation;
  const when = startsText(automation, t, format, locale);
  const next = enabled && nextRunAt && t("automation.nextRun", { time: format.relativeTime(nextRunAt) });
  return [t("automation.summary", { executor: executorName(automation, t), when }), next]
    .filter(Boolean)
    .join(" · ");
}

function StateBadge({ automation: { enabled, pause } }: { readonly automation: Automation }) {
  const t = useTranslate();
  if (pause) return <Badge tone="danger">{t("automation.state.paused")}</Badge>;
  return (
    <Badge tone={enabled ? "success" : "neutral"}>
      {t(enabled ? "automation.status.enabled" : "automation.status.disabled")}
    </Badge>
  );
}

function Settings({
  automation,
  creationOptions,
}: Pick<AutomationDetail, "automation"> & Pick<AutomationsData, "creationOptions">) {
  const t = useTranslate();
  const format = useFormat();
  const locale = useLocale();
  const { target, place, directory, projectId, concurrencyPolicy, firstDay, lastDay, subscriberIds } =
    draftOf(automation);
  const { runtimes, projects, subscribers } = creationOptions;
  return (
    <>
      <Section title={t("automation.form.what")}>
        <div className="rounded-lg bg-fill/60 px-4 py-3">
          <LiteralText text={automation.runbook} />
        </div>
      </Section>
      <DescriptionList>
        <DescriptionItem label={t("automation.form.who")}>{executorName(automation, t)}</DescriptionItem>
        <DescriptionItem label={t("automation.form.when")}>
          {startsText(automation, t, format, locale)}
        </DescriptionItem>
        <DescriptionItem label={t("automation.form.where")}>
          {t(`automation.target.${target}`)}
        </DescriptionItem>
        {target === "conversation" ? (
          <DescriptionItem label={t("automation.form.folder")}>{directory?.path}</DescriptionItem>
        ) : (
          <DescriptionItem label={t("automation.form.place")}>
            {placeName(place, runtimes, t)}
          </DescriptionItem>
        )}
        <DescriptionItem label={t("automation.form.project")}>
          {projects.find(({ id }) => id === projectId)?.name}
        </DescriptionItem>
        <DescriptionItem label={t("automation.form.subscribers")}>
          {format.list(subscribers.filter(({ id }) => subscriberIds.includes(id)).map(({ name }) => name)) ||
            undefined}
        </DescriptionItem>
        <DescriptionItem label={t("automation.form.overlap")}>
          {t(`automation.overlap.${concurrencyPolicy}`)}
        </DescriptionItem>
        <DescriptionItem label={t("automation.form.firstDay")}>
          {firstDay ? format.date(firstDay) : undefined}
        </DescriptionItem>
        <DescriptionItem label={t("automation.form.lastDay")}>
          {lastDay ? format.date(lastDay) : undefined}
        </DescriptionItem>
        <DescriptionItem label={t("automation.createdBy")}>{automation.createdByName}</DescriptionItem>
      </DescriptionList>
    </>
  );
}

interface DetailProps {
  readonly data: AutomationsData & { readonly detail: AutomationDetail };
  readonly initialTab: string | undefined;
  readonly onBack: (() => void) | undefined;
  readonly onDeleted: () => void;
}

function Detail({ data, initialTab, onBack, onDeleted }: DetailProps) {
  const t = useTranslate();
  const { detail, creationOptions, workspaceConversationDirectoryAuthorized: directoryAuthorized } = data;
  const { automation, runs } = detail;
  const [tab, setTab] = useState<Tab>(TABS.find((each) => each === initialTab) ?? "runs");
  const [isEditing, setEditing] = useState(false);
  const start = useRunNow(automation);
  const isOwn = may(automation, "UPDATE");
  const hasAccess = isOwn && automation.triggers.some(({ kind }) => kind === "WEBHOOK" || kind === "API");
  const shown =
    (tab === "access" && !hasAccess) || (tab === "settings" && automation.isPrivate) ? "runs" : tab;
  return (
    <Page>
      <PageHeader
        title={automation.title}
        description={<Summary automation={automation} />}
        meta={<StateBadge automation={automation} />}
        {...(onBack && { onBack })}
        actions={
          <>
            <EnabledSwitch automation={automation} />
            <AutomationMenu automation={automation} onDeleted={onDeleted} />
            {isOwn && <Button onClick={() => setEditing(true)}>{t("common.edit")}</Button>}
            {may(automation, "RUN") && (
              <Button tone="primary" icon={Play} busy={start.busy} onClick={start.run}>
                {t("automation.runNow")}
              </Button>
            )}
          </>
        }
      />
      <Tabs
        aria-label={automation.title}
        value={shown}
        onValueChange={setTab}
        tabs={TABS.filter(
          (each) => (each !== "access" || hasAccess) && !(each === "settings" && automation.isPrivate),
        ).map((value) => ({
          value,
          label: t(`automation.tab.${value}`),
        }))}
      >
        <PageBody narrow>
          <div className="-mb-4 empty:hidden">
            <AutomationProblem automation={automation} directoryAuthorized={directoryAuthorized} />
          </div>
          {shown === "runs" && <RunList automation={automation} runs={runs} />}
          {shown === "settings" && <Settings automation={automation} creationOptions={creationOptions} />}
          {shown === "access" && <StartAccess {...detail} />}
        </PageBody>
      </Tabs>
      {isEditing && <AutomationDialog automation={automation} onClose={() => setEditing(false)} />}
    </Page>
  );
}

interface ProductAutopilotDetailPageProps extends Omit<DetailProps, "data"> {
  readonly state: AsyncState<AutomationsData>;
}

export function ProductAutopilotDetailPage({ state, ...props }: ProductAutopilotDetailPageProps) {
  const t = useTranslate();
  return (
    <AsyncView query={state} errors={{ fallback: "automation.page.loadFailed" }}>
      {(data) =>
        data.detail ? (
          <Detail data={{ ...data, detail: data.detail }} {...props} />
        ) : (
          <EmptyState
            icon={Zap}
            title={t("automation.failure.AUTOMATION_NOT_FOUND")}
            action={props.onBack && <Button onClick={props.onBack}>{t("common.back")}</Button>}
          />
        )
      }
    </AsyncView>
  );
}
