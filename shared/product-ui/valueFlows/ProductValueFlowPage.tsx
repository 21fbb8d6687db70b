/*
 * Builds the value flow screen from one snapshot query and the shared screen state. The state's
 * `view` picks between running instances with their dashboard and the definitions with their
 * editor, and its other entries hold the selection, the filter and the flow to launch. Lists and
 * buttons do not keep a selection of their own: they call `change`, and the new state comes back
 * through `useValueFlows`. Dialogs are mounted at page level, so the header and the empty states
 * can open the same ones.
 */
import { filterValueFlowInstances } from "@corvane/client-sdk/valueFlows/instanceFilter.ts";
import { valueFlowInstanceTitle } from "@corvane/client-sdk/valueFlows/launchInputs.ts";
import Play from "lucide-react/icons/play";
import Plus from "lucide-react/icons/plus";
import Workflow from "lucide-react/icons/workflow";
import { useState } from "react";
import type { ValueFlowSnapshot } from "../../../src/shared/valueFlows/requests.ts";
import { Button } from "../components/buttons/Button.tsx";
import { AsyncView } from "../components/feedback/AsyncView.tsx";
import { Badge } from "../components/feedback/Badge.tsx";
import { ChoiceState, EmptyState } from "../components/feedback/EmptyState.tsx";
import { SearchField } from "../components/forms/SearchField.tsx";
import { SegmentedControl } from "../components/forms/SegmentedControl.tsx";
import { Select } from "../components/forms/Select.tsx";
import { Page, PageBody, PageHeader, Toolbar } from "../components/layout/Page.tsx";
import { SplitView } from "../components/layout/SplitView.tsx";
import { Tabs } from "../components/layout/Tabs.tsx";
import { ListRow } from "../components/lists/ListRow.tsx";
import { VirtualList } from "../components/lists/VirtualList.tsx";
import { RelativeTime } from "../components/text/RelativeTime.tsx";
import { useQuery } from "../data/useQuery.ts";
import { useTranslate } from "../i18n/useTranslate.ts";
import { loadErrors, useValueFlows, VALUE_FLOWS } from "./context.ts";
import { CreateFlowDialog } from "./CreateFlowDialog.tsx";
import { DefinitionEditor } from "./DefinitionEditor.tsx";
import { InstanceView } from "./InstanceView.tsx";
import { LaunchDialog } from "./LaunchDialog.tsx";
import { MetricsDashboard } from "./MetricsDashboard.tsx";

/**
 * Both views draw from the same loaded snapshot, so the instances, published flows and permissions
 * they show belong to one read.
 */
interface SnapshotProps {
  readonly snapshot: ValueFlowSnapshot;
}

/**
 * Lists the instances beside the selected one. Without any instance it offers the next possible
 * step instead: launching if a flow is published, otherwise the settings view for those who can
 * manage flows.
 */
function OwnInstances({ snapshot: { instances, published, canManage } }: SnapshotProps) {
  const t = useTranslate();
  const { state, change } = useValueFlows();
  // Each row and the selection look up their flow by id, so the map spares a search through the
  // published flows per row.
  const flows = new Map(published.map((flow) => [flow.id, flow]));
  const shown = filterValueFlowInstances(instances, published, { status: state.status, query: state.q });
  // Searched in all instances, not in the filtered ones, so an open instance stays open when the
  // search or status filter hides its row.
  const selected = instances.find(({ id }) => id === state.instance);
  // Stays undefined if the instance's flow is not among the published ones. The detail pane then
  // shows the prompt to choose, since the instance view needs the flow.
  const flow = selected && flows.get(selected.publishedId);
  // Tests the unfiltered list. A filter that matches nothing must keep the search field on screen,
  // so that case is handled inside the list pane below.
  if (instances.length === 0) {
    const canStart = published.length > 0;
    return (
      <EmptyState
        icon={Workflow}
        title={t("valueFlow.empty")}
        description={t(canStart ? "valueFlow.empty.start" : "valueFlow.empty.unpublished")}
        action={
          canStart ? (
            <Button icon={Play} onClick={() => change({ launch: published[0]?.id ?? "" })}>
              {t("valueFlow.launch")}
            </Button>
          ) : (
            canManage && (
              <Button onClick={() => change({ view: "settings" })}>{t("valueFlow.view.settings")}</Button>
            )
          )
        }
      />
    );
  }
  // Going back clears the selection in the shared state. The instance view is keyed by instance
  // id, so choosing another row mounts a fresh one and no local state carries over.
  return (
    <SplitView
      startWidth={300}
      onBack={selected ? () => change({ instance: "" }) : "nothingChosen"}
      start={
        <>
          <Toolbar className="flex-nowrap px-4 pt-3 pb-2">
            <SearchField className="min-w-0 grow" value={state.q} onValueChange={(q) => change({ q })} />
            <Select
              aria-label={t("common.status")}
              value={state.status}
              onValueChange={(status) => change({ status })}
              choices={(["ALL", "ACTIVE", "COMPLETED"] as const).map((value) => ({
                value,
                label: t(`valueFlow.status.${value}`),
              }))}
            />
          </Toolbar>
          {shown.length === 0 ? (
            <EmptyState title={t("common.noResults")} />
          ) : (
            <VirtualList
              aria-label={t("valueFlow.section.mine")}
              className="px-2 pb-3"
              items={shown}
              itemKey={({ id }) => id}
              estimatedHeight={52}
            >
              {({ id, inputs, publishedId, status, currentStageIndex, updatedAt }) => {
                // The defaults keep a row usable when its flow is not published: the name and the
                // stage are then empty texts.
                const { name = "", stages = [] } = flows.get(publishedId) ?? {};
                // An index outside the stages also gives an empty text instead of failing.
                const stage = stages[currentStageIndex]?.name ?? "";
                const title = valueFlowInstanceTitle(inputs, name);
                // Only an active instance shows its stage. Any other status reads as completed.
                const place = status === "ACTIVE" ? stage : t("valueFlow.status.COMPLETED");
                // Avoids naming the flow twice. With flow "Onboarding" at stage "Check", an
                // instance titled "Order 7" is described as "Onboarding · Check", while one titled
                // "Onboarding" is described as just "Check".
                return (
                  <ListRow
                    title={title}
                    description={title === name ? place : `${name} · ${place}`}
                    meta={<RelativeTime value={updatedAt} />}
                    active={id === state.instance}
                    onOpen={() => change({ instance: id })}
                  />
                );
              }}
            </VirtualList>
          )}
        </>
      }
    >
      {selected && flow ? (
        <InstanceView key={selected.id} id={selected.id} flow={flow} />
      ) : (
        <ChoiceState icon={Workflow} title={t("valueFlow.choose")} />
      )}
    </SplitView>
  );
}

/**
 * Switches between the instances and the dashboard by the shared `section`, where any value other
 * than "mine" shows the dashboard. The count on the tab covers all instances, whatever filter is
 * set.
 */
function Operating({ snapshot }: SnapshotProps) {
  const t = useTranslate();
  const { state, change } = useValueFlows();
  const { published, instances } = snapshot;
  // Opens the dashboard on the flow of the selected instance. The dashboard reads this once when
  // it mounts, so a choice made there lasts until the section is left. Without a selection it is
  // undefined and the dashboard takes the first published flow.
  const followed = instances.find(({ id }) => id === state.instance)?.publishedId;
  return (
    <Tabs
      aria-label={t("valueFlow.view.operate")}
      value={state.section}
      onValueChange={(section) => change({ section })}
      tabs={[
        { value: "mine", label: t("valueFlow.section.mine"), count: instances.length },
        { value: "dashboard", label: t("valueFlow.section.dashboard") },
      ]}
    >
      {state.section === "mine" ? (
        <div className="-mt-2 flex min-h-0 grow flex-col">
          <OwnInstances snapshot={snapshot} />
        </div>
      ) : (
        <MetricsDashboard published={published} initialId={followed} />
      )}
    </Tabs>
  );
}

/**
 * Pairs the list of definitions with an editor for the selected one. Creation is only requested
 * through `onCreate`, because the page owns that dialog and opens it from its header too.
 */
function Definitions({ snapshot, onCreate }: SnapshotProps & { readonly onCreate: () => void }) {
  const t = useTranslate();
  const { state, change } = useValueFlows();
  const { definitions, canManage } = snapshot;
  // The selection is an id in the shared state. If no definition has it, the detail pane shows the
  // prompt to choose.
  const selected = definitions.find(({ id }) => id === state.flow);
  if (definitions.length === 0) {
    return (
      <EmptyState
        icon={Workflow}
        title={t("valueFlow.empty.definitions")}
        description={canManage && t("valueFlow.empty.define")}
        action={
          canManage && (
            <Button icon={Plus} onClick={onCreate}>
              {t("valueFlow.editor.new")}
            </Button>
          )
        }
      />
    );
  }
  // The editor is keyed by definition id, so edits held in its local state cannot carry over to
  // another definition. It is editable only for a draft and only for someone who can manage flows;
  // otherwise the definition is shown with editing off.
  return (
    <SplitView
      startWidth={300}
      onBack={selected ? () => change({ flow: "" }) : "nothingChosen"}
      start={
        <VirtualList
          aria-label={t("nav.valueFlows")}
          className="px-2 py-1"
          items={definitions}
          itemKey={({ id }) => id}
        >
          {({ id, name, status }) => (
            <ListRow
              title={name}
              meta={
                <Badge tone={status === "PUBLISHED" ? "success" : "neutral"}>
                  {t(`valueFlow.status.${status}`)}
                </Badge>
              }
              active={id === state.flow}
              onOpen={() => change({ flow: id })}
            />
          )}
        </VirtualList>
      }
    >
      {selected ? (
        <DefinitionEditor
          key={selected.id}
          definition={selected}
          editable={canManage && selected.status === "DRAFT"}
        />
      ) : (
        <ChoiceState icon={Workflow} title={t("valueFlow.choose")} />
      )}
    </SplitView>
  );
}

/** Members follow flows from stage to stage; administrators design and publish them. */
export function ProductValueFlowPage() {
  const t = useTranslate();
  const { api, state, change } = useValueFlows();
  // Creating is local to the page, whereas launching lives in the shared state, where other
  // components and the launch dialog itself can set or clear it.
  const [isCreating, setCreating] = useState(false);
  // The key begins with the shared prefix that `useNotices` invalidates, so a write made with
  // those options causes the snapshot to be read again.
  const snapshot = useQuery({ key: [VALUE_FLOWS, "snapshot"], load: () => api.load() });
  // Until the snapshot has loaded, these defaults hide the management controls and the launch
  // button.
  const { canManage = false, published = [] } = snapshot.data ?? {};
  // Depends on the state alone, not on the permission. Someone who cannot manage flows but has
  // this view set sees the definitions without the create buttons and with editing off.
  const isDesigning = state.view === "settings";
  // The launch dialog waits for a non-empty `launch` and at least one published flow. A `launch`
  // already set before loading therefore opens it once the snapshot arrives, with the flows there
  // to match its initial id.
  return (
    <Page>
      <PageHeader
        title={t("nav.valueFlows")}
        actions={
          <>
            {canManage && (
              <SegmentedControl
                aria-label={t("valueFlow.view")}
                value={state.view}
                onValueChange={(view) => change({ view })}
                choices={(["operate", "settings"] as const).map((value) => ({
                  value,
                  label: t(`valueFlow.view.${value}`),
                }))}
              />
            )}
            {isDesigning && canManage && (
              <Button icon={Plus} onClick={() => setCreating(true)}>
                {t("valueFlow.editor.new")}
              </Button>
            )}
            {!isDesigning && published[0] && (
              <Button tone="primary" icon={Play} onClick={() => change({ launch: published[0]?.id ?? "" })}>
                {t("valueFlow.launch")}
              </Button>
            )}
          </>
        }
      />
      <PageBody className="p-0">
        <AsyncView query={snapshot} errors={loadErrors}>
          {(data) =>
            isDesigning ? (
              <Definitions snapshot={data} onCreate={() => setCreating(true)} />
            ) : (
              <Operating snapshot={data} />
            )
          }
        </AsyncView>
      </PageBody>
      {isCreating && <CreateFlowDialog onClose={() => setCreating(false)} />}
      {state.launch !== "" && published.length > 0 && (
        <LaunchDialog published={published} initialId={state.launch} />
      )}
    </Page>
  );
}
