/*
 * Renders the editable list of a work item's fields, from status down to last activity. Edits take
 * one path: a picker's callback runs `set`, `assign`, `collaborateWith` or `toggleLabel`, these
 * call `change`, and `change` shows the expected result at once while the command is sent. The
 * pickers display the optimistic copy `shown`, whereas permissions and the version are read from
 * `item`. Project choices are fetched on demand, and some fields stay hidden in narrow layouts
 * until the reader unfolds them.
 */
import type { WorkbenchMentionGroup } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { ActorOption, ActorPageRequest } from "@corvane/client-sdk/quickCreate/actorPage.ts";
import type { WorkItemDetail } from "@corvane/client-sdk/workItems/records.ts";
import type { WorkItemResources } from "@corvane/client-sdk/workItems/relations.ts";
import type { WorkActorType } from "@corvane/client-sdk/workItems/vocabulary.ts";
import Bot from "lucide-react/icons/bot";
import PenLine from "lucide-react/icons/pen-line";
import { startTransition, useOptimistic, useState } from "react";
import { ActorAvatar } from "../../actors/ActorAvatar.tsx";
import { ActorPicker } from "../../actors/ActorPicker.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { useMemberNames } from "../../components/identity/memberDirectory.ts";
import { Tooltip } from "../../components/overlays/Tooltip.tsx";
import { RelativeTime } from "../../components/text/RelativeTime.tsx";
import { useQuery } from "../../data/useQuery.ts";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { useAssigneeNames, WorkAssignees } from "../fields/chips.tsx";
import { WorkDatePicker } from "../fields/WorkDatePicker.tsx";
import {
  FieldButton,
  WorkLabelPicker,
  WorkPriorityPicker,
  WorkProjectPicker,
  WorkStatusPicker,
} from "../fields/pickers.tsx";
import { LocationPicker } from "./LocationPicker.tsx";
import { useWorkItemPorts, type FormFields } from "./ports.ts";
import { Property } from "./Property.tsx";
import { findMentionable, useDetailScope } from "./scope.ts";
import type { ItemCommand } from "./useItemCommand.ts";

const MEMBERS = ["MEMBER"] as const;
const WORKERS = ["AGENT", "DIGITAL_EMPLOYEE"] as const;

/**
 * With `plain` the badge is neither focusable nor wrapped in a tooltip. Without it, `tabIndex` 0
 * lets keyboard users reach the badge, since a span takes no focus by itself and the tooltip hangs
 * on it.
 */
export function CreatorBadge({ plain = false }: { readonly plain?: boolean }) {
  const t = useTranslate();
  const badge = (
    <span
      role="img"
      aria-label={t("work.task.creator")}
      tabIndex={plain ? undefined : 0}
      className="absolute -right-1 -bottom-1 z-1 grid size-3 place-items-center rounded-full bg-accent text-on-accent ring-1 ring-surface"
    >
      <PenLine aria-hidden="true" className="size-2" />
    </span>
  );
  return plain ? badge : <Tooltip content={t("work.task.creator")}>{badge}</Tooltip>;
}

interface PropertiesProps {
  readonly item: WorkItemDetail;
  /**
   * Labels are passed beside the item and merged into `saved` below, so that they take part in the
   * same optimistic update as the item's own fields.
   */
  readonly resources: Pick<WorkItemResources, "labels" | "availableLabels">;
  /**
   * Looked up first for the names and types of collaborating workers, as the item's
   * `taskCollaboration` holds just their ids.
   */
  readonly mentionGroups: readonly WorkbenchMentionGroup[];
  readonly lastActivityAt: string;
  readonly command: ItemCommand;
}

export function Properties({ item, resources, mentionGroups, lastActivityAt, command }: PropertiesProps) {
  const t = useTranslate();
  const nameOf = useMemberNames();
  const assigneeName = useAssigneeNames();
  const { actors, loadProjects, isCloudAvailable, UnstartedWorkers } = useWorkItemPorts();
  const { viewerId } = useDetailScope();
  // The order of the action names matters: the first two results get names of their own, and
  // `answers` collects the rest, here DECIDE and ANSWER. An action inserted ahead of them would
  // shift the meaning of `canUpdate` and `canAssign`.
  const [canUpdate, canAssign, ...answers] = ["UPDATE", "ASSIGN", "DECIDE", "ANSWER"].map((action) =>
    item.allowedActions.includes(action),
  );
  // Locks the fields for viewers without UPDATE, with two exceptions: the assignee picker stays
  // open to someone who may ASSIGN, and the project picker needs MOVE as well.
  const disabled = !canUpdate;
  // What an orchestration asks goes from one person to another. Nobody else may take it over.
  const isHandedOn = canAssign || answers.includes(true);
  // Replaces the picker's page loader when the viewer may assign, so that an item cannot be handed
  // to the viewer themselves. The filter runs after loading, so a page can come back shorter than
  // it was fetched. The spread keeps the page's remaining fields, and `recent` stays undefined if
  // the page has none.
  async function loadOthers(request: ActorPageRequest) {
    const page = await actors.loadPage(request);
    const isOther = ({ id }: ActorOption) => id !== viewerId;
    return { ...page, items: page.items.filter(isOther), recent: page.recent?.filter(isOther) };
  }
  // Undefined until the project picker is first opened, which sets it to an empty text. That
  // difference is what `enabled` tests, so an item that is merely being read loads no projects.
  const [projectQuery, setProjectQuery] = useState<string>();
  const projects = useQuery({
    key: ["projects", "choices", projectQuery],
    // The fallback serves the type checker, because `enabled` already holds the query back while
    // `projectQuery` is undefined.
    load: () => loadProjects(projectQuery ?? ""),
    keepPrevious: true,
    enabled: projectQuery !== undefined,
    staleMs: 30_000,
  });

  // Goes from true to false and not back while the component stays mounted. Collaborators and
  // project escape folding as soon as they have a value, but the start date folds whether it is
  // set or not.
  const [folded, setFolded] = useState(true);
  const saved = { ...item, labels: resources.labels };
  // Each change is merged over the state before it, so edits to different fields that are under
  // way together are all visible. Once the transitions have ended, React drops the merged copy and
  // shows `saved` from the current props again.
  const [shown, showAtOnce] = useOptimistic(saved, (state, change: Partial<typeof saved>) => ({
    ...state,
    ...change,
  }));
  // `expected` is what the reader sees meanwhile and `fields` is what gets sent; the two differ
  // for assignees, collaborators and labels.
  const change = (expected: Partial<typeof saved>, fields: FormFields) =>
    startTransition(async () => {
      // Has to run inside the transition, since React keeps an optimistic value just as long as
      // the surrounding action is pending. Awaiting the command below is what holds it on screen
      // until the command settles.
      showAtOnce(expected);
      // `fields` is spread last so that it can replace the default command: `toggleLabel` passes
      // `attachLabel` or `detachLabel`, and `collaborateWith` passes `configureTask`.
      await command({ command: "update", ...fields });
    });
  // Builds a change handler for a field whose name is the same in the item and in the form.
  // `set("status")` called with `v` shows `{ status: v }` and sends `status` with `v` under the
  // `update` command.
  const set = (name: keyof WorkItemDetail) => (value: string) => change({ [name]: value }, { [name]: value });

  // A filled `assignees` list wins, then the single `assignee`, then nobody. An empty list
  // therefore falls through to `assignee` and does not mean unassigned by itself.
  const assignees = shown.assignees?.length ? shown.assignees : shown.assignee ? [shown.assignee] : [];
  const toAssignee = ({ id, type, name }: ActorOption) => ({ id, type, displayName: name });
  // `assignee` is blanked along with the new list because of the fallback above. If A is the saved
  // assignee and the choice is cleared, the empty list alone would bring A back on screen until
  // the command settles. An empty choice is sent as `clearAssignee`, not as an empty id list.
  const assign = (chosen: ActorOption[]) =>
    change(
      { assignee: undefined, assignees: chosen.map(toAssignee) },
      chosen.length > 0 ? { assigneeIds: chosen.map(({ id }) => id) } : { clearAssignee: "true" },
    );

  // Turns bare worker ids into options for the picker. Ids come from `shown`, so a worker just
  // picked appears at once, and one that no lookup knows is still listed, as an AGENT with a
  // generic name.
  const workers = (shown.taskCollaboration?.workerIds ?? []).map((id): ActorOption => {
    const known = findMentionable(mentionGroups, id);
    const listed = item.collaborators?.find((each) => each.id === id);
    // The mention groups come first, then the item's collaborators, then the translated generic
    // name. The `||` also lets an empty collaborator name fall through to the generic one.
    const name = known?.name ?? ((listed && assigneeName(listed)) || t("workItems.assignee.agent"));
    return { id, type: known?.category ?? "AGENT", name };
  });
  // Sends the complete list of chosen workers, not the difference, so an empty choice removes them
  // all. The object travels as JSON text inside a single form field.
  function collaborateWith(chosen: ActorOption[]) {
    const taskCollaboration = { workerIds: chosen.map(({ id }) => id), immediateExecution: false };
    change(
      { taskCollaboration },
      { command: "configureTask", taskCollaboration: JSON.stringify(taskCollaboration) },
    );
  }

  function toggleLabel(labelId: string, attached: boolean) {
    // The label is taken out first in both cases, so attaching one that is already there cannot
    // show it twice. With A and B shown, attaching A gives B, A and detaching A gives B.
    const others = shown.labels.filter(({ id }) => id !== labelId);
    // Empty when detaching. It is also empty when the id is not among the available labels; the
    // command is sent all the same, but nothing new shows before the resources bring it.
    const added = resources.availableLabels.filter(({ id }) => attached && id === labelId);
    change({ labels: [...others, ...added] }, { command: attached ? "attachLabel" : "detachLabel", labelId });
  }

  const creator = nameOf(item.createdBy, item.creatorLabel);
  // Yields false for viewers who may not update, and `Property` then leaves out the line below the
  // field.
  const unstarted = (workerIds: readonly string[]) =>
    canUpdate && <UnstartedWorkers workerIds={workerIds} version={item.version} />;
  return (
    <>
      <dl className="grid gap-x-6 text-sm @lg:grid-cols-2 @4xl:grid-cols-1">
        <Property label={t("workItems.field.status")} shortcut="s">
          <WorkStatusPicker value={shown.status} disabled={disabled} onValueChange={set("status")} />
        </Property>
        <Property label={t("workItems.field.priority")} shortcut="p">
          <WorkPriorityPicker value={shown.priority} disabled={disabled} onValueChange={set("priority")} />
        </Property>
        <Property
          label={t("workItems.field.assignee")}
          shortcut="a"
          note={unstarted(assignees.map(({ id }) => id))}
        >
          <ActorPicker
            {...actors}
            {...(canAssign && { loadPage: loadOthers, cacheKey: "others" })}
            multiple={!isHandedOn}
            label={t("workItems.field.assignee")}
            clearLabel={isHandedOn ? undefined : t("workItems.field.unassigned")}
            categories={MEMBERS}
            disabled={disabled && !canAssign}
            selected={assignees.map((assignee) => ({
              id: assignee.id,
              type: assignee.type as WorkActorType,
              name: assigneeName(assignee),
            }))}
            onChange={assign}
            trigger={
              <FieldButton>
                <WorkAssignees showNames assignees={assignees} />
              </FieldButton>
            }
          />
        </Property>
        <Property
          label={t("work.task.collaborators")}
          folded={folded && workers.length === 0}
          note={unstarted([...workers.map(({ id }) => id), item.conversationExecutorId ?? ""])}
        >
          <ActorPicker
            {...actors}
            multiple
            label={t("work.task.collaborators")}
            clearLabel={t("common.none")}
            categories={WORKERS}
            disabled={disabled}
            selected={workers}
            onChange={collaborateWith}
            trigger={
              workers.length > 0 ? (
                <FieldButton>
                  <WorkAssignees showNames assignees={workers.map(toAssignee)} />
                </FieldButton>
              ) : (
                <FieldButton icon={Bot} className="text-muted">
                  <span className="sr-only">{t("work.task.collaborators")}</span>
                  {t(disabled ? "common.none" : "common.add")}
                </FieldButton>
              )
            }
          />
        </Property>
        <Property label={t("workItems.field.labels")} shortcut="l">
          <WorkLabelPicker
            labels={shown.labels}
            available={resources.availableLabels}
            disabled={disabled}
            onToggle={toggleLabel}
          />
        </Property>
        <Property label={t("workItems.field.project")} folded={folded && !shown.projectId}>
          <WorkProjectPicker
            clearable={false}
            value={shown.projectId ?? ""}
            currentName={shown.projectName}
            projects={projects.data ?? []}
            loading={projects.isFetching}
            onOpen={() => setProjectQuery("")}
            onSearch={(text) => setProjectQuery(text.trim())}
            disabled={disabled || !item.allowedActions.includes("MOVE")}
            onValueChange={set("projectId")}
          />
        </Property>
        {(["startDate", "dueDate"] as const).map((name) => (
          <Property
            key={name}
            folded={folded && name === "startDate"}
            label={t(`workItems.field.${name}`)}
            shortcut={name === "dueDate" ? "d" : undefined}
          >
            <WorkDatePicker
              label={t(`workItems.field.${name}`)}
              value={shown[name]}
              disabled={disabled}
              onChange={set(name)}
            />
          </Property>
        ))}
        {(isCloudAvailable || item.executionLocationPreference === "CLOUD_SANDBOX") && (
          <Property label={t("work.execution.location.label")} folded={folded}>
            <LocationPicker
              ofTask
              value={shown.executionLocationPreference}
              disabled={disabled}
              onValueChange={set("executionLocationPreference")}
            />
          </Property>
        )}
        {item.createdBy && (
          <Property label={t("workItems.field.creator")} folded={folded}>
            <span className="relative mx-2 flex">
              <ActorAvatar actor={{ id: item.createdBy, type: "MEMBER", name: creator }} />
              <CreatorBadge plain />
            </span>
            <span className="truncate">{creator}</span>
          </Property>
        )}
        <Property label={t("work.detail.lastActivity")} folded={folded}>
          <RelativeTime value={lastActivityAt} className="px-2" />
        </Property>
      </dl>
      {folded && (
        <TextButton className="mt-1 text-sm font-normal @4xl:hidden" onClick={() => setFolded(false)}>
          {t("work.detail.allProperties")}
        </TextButton>
      )}
    </>
  );
}
