/*
 * Shows a single runtime: its owner, tools, load, usage, settings and the agents it serves. The
 * exported page deals with the state of the query and gives the loaded record to `Detail`, which
 * keeps track of the open dialog and of the visibility write. Changes go out through the
 * `RuntimeActions` passed in and name the `runtimes` key as the data they invalidate. No copy of
 * the record is kept in state here, so the page follows whatever the query delivers next.
 */
import {
  RUNTIME_VISIBILITIES,
  type RuntimeDetail,
  type RuntimeVisibility,
} from "@corvane/client-sdk/runtimes/records.ts";
import Trash2 from "lucide-react/icons/trash-2";
import { useState } from "react";
import { Button } from "../components/buttons/Button.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { Badge } from "../components/feedback/Badge.tsx";
import { SkeletonRows } from "../components/feedback/Skeleton.tsx";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { DescriptionItem, DescriptionList } from "../components/layout/DescriptionList.tsx";
import { Page, PageBody, PageHeader } from "../components/layout/Page.tsx";
import { Section } from "../components/layout/Section.tsx";
import { SettingsRow, SettingsSection } from "../components/layout/Settings.tsx";
import { useMutation } from "../data/useMutation.ts";
import type { AsyncState } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { agentCliKindLabel } from "../skills/list/agentCliKinds.ts";
import { canManageRuntime, loadErrors, runtimeWrite, type RuntimeActions } from "./actions.ts";
import { DeleteDialog, RemarkDialog, UpdateDialog } from "./dialogs.tsx";
import { ProtocolLogo } from "./ProtocolLogo.tsx";
import { RuntimeUsageSection } from "./RuntimeUsageSection.tsx";
import { formatLastSeen, RuntimeStatusBadge } from "./status.tsx";

/**
 * What the page and `Detail` have in common. The page adds the query to it and `Detail` the loaded
 * record, so the page can pass these on untouched as `rest`.
 */
interface DetailProps {
  readonly actions: RuntimeActions;
  /** Also after a deletion. */
  readonly onBack: () => void;
}

/**
 * Takes a record that is already loaded, so its hooks and markup need no branch for missing data.
 * It brings its own header because the title and the delete button depend on the runtime.
 */
function Detail({ detail, actions, onBack }: DetailProps & { readonly detail: RuntimeDetail }) {
  const t = useTranslate();
  const { runtime, runnerDevice, selectedTool, ownerName, servingAgents, usage } = detail;
  // One value for three dialogs, so two can't be open together; undefined means none. A dialog is
  // mounted only while its name stands here, so reopening it starts from fresh form state.
  const [dialog, setDialog] = useState<"remark" | "update" | "delete">();
  // The action wants a protocol besides the runtime; without a selected tool, "CV_AGENT" is sent.
  // While an input is pending, the control below shows it in place of `runtime.visibility`, so the
  // choice doesn't jump back before the record is reloaded. The control is also disabled during
  // the write, which keeps a second choice from overlapping the first.
  const visibility = useMutation(
    (value: RuntimeVisibility) =>
      actions.updateVisibility(runtime, selectedTool?.protocol ?? "CV_AGENT", value),
    { ...runtimeWrite, successMessage: t("runtime.notice.visibilitySaved") },
  );
  // Governs the delete and remark buttons and whether the visibility control is enabled; the
  // values themselves stay readable without it. The update button needs "UPDATE" among the allowed
  // actions in addition.
  const manages = canManageRuntime(runtime);
  // The delete dialog gets `onBack` on top of these, since after a deletion there is no runtime
  // left for this page to show.
  const dialogProps = { runtime, actions, onClose: () => setDialog(undefined) };
  // A runtime without a device is treated like one without tools: the text for no tools appears
  // and the list, having no children, is hidden by `empty:hidden`.
  const tools = runnerDevice?.detectedTools ?? [];
  return (
    <>
      <PageHeader
        title={runtime.name}
        meta={<RuntimeStatusBadge status={runtime.status} />}
        onBack={onBack}
        actions={
          manages && (
            <Button tone="secondary" icon={Trash2} onClick={() => setDialog("delete")}>
              {t("common.delete")}
            </Button>
          )
        }
      />
      <PageBody narrow>
        <DescriptionList>
          <DescriptionItem label={t("runtime.owner")}>{ownerName}</DescriptionItem>
          <DescriptionItem label={t("runtime.tools")}>
            {tools.length === 0 && t("runtime.noTools")}
            <ul className="flex flex-wrap gap-x-4 gap-y-1 empty:hidden">
              {tools.map(({ protocol, version }) => (
                <li key={`${protocol}:${version}`} className="flex items-center gap-1.5">
                  <ProtocolLogo protocol={protocol} />
                  <span className="self-baseline">
                    {agentCliKindLabel(protocol)} {version}
                  </span>
                </li>
              ))}
            </ul>
          </DescriptionItem>
          <DescriptionItem
            label={t("runtime.load")}
          >{`${runtime.activeExecutions} / ${runtime.totalSlots}`}</DescriptionItem>
          <DescriptionItem label={t("runtime.lastSeen.label")}>
            {formatLastSeen(runnerDevice?.lastHeartbeatAt, t)}
          </DescriptionItem>
        </DescriptionList>
        <RuntimeUsageSection usage={usage} />
        <SettingsSection title={t("runtime.settings")}>
          <SettingsRow label={t("runtime.remark.label")} description={runtime.remark || t("common.none")}>
            {manages && (
              <Button tone="secondary" onClick={() => setDialog("remark")}>
                {t("runtime.remark.edit")}
              </Button>
            )}
          </SettingsRow>
          <SettingsRow label={t("runtime.visibility")} description={t("runtime.visibility.description")}>
            <SegmentedControl
              aria-label={t("runtime.visibility")}
              value={visibility.pendingInputs[0] ?? runtime.visibility}
              disabled={!manages || visibility.isPending}
              onValueChange={visibility.mutate}
              choices={RUNTIME_VISIBILITIES.map((value) => ({
                value,
                label: t(`runtime.visibility.${value}`),
              }))}
            />
          </SettingsRow>
          <SettingsRow label={t("runtime.version")} description={runtime.runnerVersion || "—"}>
            {runtime.updateState === "REQUESTED" && (
              <Badge tone="warning">{t("runtime.update.requested")}</Badge>
            )}
            {manages && runtime.allowedActions.includes("UPDATE") && (
              <Button tone="secondary" onClick={() => setDialog("update")}>
                {t("runtime.update.request")}
              </Button>
            )}
          </SettingsRow>
        </SettingsSection>
        <Section title={t("runtime.agents.title")}>
          {servingAgents.length === 0 && <p className="text-sm text-muted">{t("runtime.agents.empty")}</p>}
          <ul className="divide-y divide-line">
            {servingAgents.map(({ id, name, activeExecutions: count }) => (
              <li key={id} className="flex h-9 items-center justify-between gap-2">
                <span className="truncate">{name}</span>
                {count > 0 && <Badge tone="accent">{t("runtime.agents.active", { count })}</Badge>}
              </li>
            ))}
          </ul>
        </Section>
      </PageBody>
      {dialog === "remark" && <RemarkDialog {...dialogProps} />}
      {dialog === "update" && <UpdateDialog {...dialogProps} />}
      {dialog === "delete" && <DeleteDialog {...dialogProps} onDeleted={onBack} />}
    </>
  );
}

/**
 * The plain header is there only until data arrives, because `Detail` renders one with the
 * runtime's name and two would otherwise stack up. It keeps the way back available while the
 * record loads or when loading has failed without data.
 */
export function ProductRuntimeDetailPage({
  query,
  ...rest
}: DetailProps & { readonly query: AsyncState<RuntimeDetail> }) {
  const t = useTranslate();
  return (
    <Page>
      {!query.data && <PageHeader title={t("nav.runtimes")} onBack={rest.onBack} />}
      <AsyncView query={query} errors={loadErrors} skeleton={<SkeletonRows className="px-6" />}>
        {(detail) => <Detail detail={detail} {...rest} />}
      </AsyncView>
    </Page>
  );
}
