/*
 * Lists under a moment the work that came of it: first the companion's actions, which arrive with
 * the post, then work items, which are fetched once the moment is wanted. Asking for the whole
 * list swaps the post's own actions for a fetched page. Each row does its own loading and its own
 * mutations through the `MomentsSource` that is passed down, while opening a task and the signal
 * for changed work come from the home context.
 */
import { isTerminalExecutionState } from "@corvane/client-sdk/executions/records.ts";
import {
  isMomentWorkResult,
  type TodayMomentsPost,
  type TodayMomentsWorkAction,
} from "@corvane/client-sdk/todayHome/moments/posts.ts";
import type { TodayMomentWorkItemAction } from "@corvane/client-sdk/todayHome/moments/workItemActions.ts";
import Sparkles from "lucide-react/icons/sparkles";
import { useState } from "react";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { Badge, type BadgeTone } from "../../components/feedback/Badge.tsx";
import { decorativeIcon } from "../../components/icon.tsx";
import { useMutation } from "../../data/useMutation.ts";
import { useQuery } from "../../data/useQuery.ts";
import { ExecutionStateBadge } from "../../executions/ExecutionStateBadge.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";
import { ATTACHMENT_GRID } from "../../workAttachments/AttachmentPreviewCard.tsx";
import { StoredAttachmentCard } from "../../workAttachments/StoredAttachmentCard.tsx";
import type { AttachmentFile } from "../../workAttachments/types.ts";
import { WorkStatusIcon } from "../../workItems/fields/glyphs.tsx";
import { useTodayHome } from "../context.ts";
import { MOMENT_POSTS_KEY, momentDetailKey } from "../keys.ts";
import type { MomentsSource } from "./port.ts";

/**
 * A status without an entry passes `undefined` as its tone. A draft never looks here, since its
 * row shows the start button in place of a badge.
 */
const TONES: { readonly [Status in TodayMomentsWorkAction["status"]]?: BadgeTone } = {
  running: "accent",
  bound: "accent",
  waiting: "warning",
  succeeded: "success",
  "succeeded-no-output": "success",
  failed: "danger",
};

/**
 * Without files this is `false`, which React renders as nothing, so no empty list leaves its
 * margin behind.
 */
const Files = ({
  files,
  source,
}: {
  readonly files: readonly AttachmentFile[];
  readonly source: MomentsSource;
}) =>
  files.length > 0 && (
    <ul className={`${ATTACHMENT_GRID} mt-2`}>
      {files.map((file) => (
        <StoredAttachmentCard key={file.id} file={file} port={source.files} onOpen={source.openFile} />
      ))}
    </ul>
  );

/** What the companion does about a moment, with what has come of it. */
function CompanionWork({
  action,
  body,
  source,
}: {
  readonly action: TodayMomentsWorkAction;
  /** Of the moment. */
  readonly body: string;
  readonly source: MomentsSource;
}) {
  const t = useTranslate();
  const { insightSource } = useTodayHome();
  const { status, prompt, files, executionRef, origin } = action;
  // Takes no input: the action and the moment's body come from the props of the current render.
  // The posts are invalidated because they carry the action's status, which decides between the
  // start button and the badge.
  const start = useMutation(() => source.startWork(action, body), {
    invalidates: [MOMENT_POSTS_KEY],
    errors: {
      TODAY_MOMENTS_MODEL_REQUIRED: "todayMoments.task.modelRequired",
      fallback: "todayMoments.task.failed",
    },
  });
  // The id is handed over at the click, where the check for `undefined` has already narrowed
  // `executionRef` to a string.
  const open = useMutation(async (conversationId: string) => source.openWork(conversationId), {
    errors: {
      DIGITAL_COMPANION_DISABLED: "todayMoments.work.companionHidden",
      DIGITAL_COMPANION_SESSION_ACTIVE: "todayMoments.work.companionBusy",
      fallback: "desktop.digitalCompanion.historyOpenFailed",
    },
  });
  // Elsewhere than beside the page.
  const isElsewhere = origin === "desktop" && executionRef !== insightSource?.sessionId;
  return (
    <li className="py-2">
      <div className="flex items-center gap-2">
        {decorativeIcon(Sparkles, "text-accent-ink")}
        <span className="min-w-0 grow truncate" title={prompt}>
          {prompt}
        </span>
        {executionRef !== undefined && isElsewhere && (
          <TextButton
            className="shrink-0 text-sm font-normal"
            disabled={open.isPending}
            onClick={() => open.mutate(executionRef)}
          >
            {t("todayMoments.work.conversation")}
          </TextButton>
        )}
        {status === "draft" ? (
          <TextButton className="shrink-0 text-sm" disabled={start.isPending} onClick={() => start.mutate()}>
            {t("todayMoments.task.start")}
          </TextButton>
        ) : (
          <Badge dot={!isMomentWorkResult(status)} tone={TONES[status]}>
            {t(`todayMoments.work.status.${status}`)}
          </Badge>
        )}
      </div>
      <Files source={source} files={files.map(({ fileId: id, fileName }) => ({ id, fileName }))} />
    </li>
  );
}

/**
 * Shared by the files, the work items and the full list of actions. Each shows its first 20
 * entries at most, as nothing here asks for a second page.
 */
const RESULT_PAGE = { page: 1, pageSize: 20 } as const;

/** A work item that has come of a moment, with its latest run and that run's files. */
function WorkItem({
  action: listed,
  source,
}: {
  readonly action: TodayMomentWorkItemAction;
  readonly source: MomentsSource;
}) {
  const t = useTranslate();
  const { onOpenTask, workSource } = useTodayHome();
  const { id, postId } = listed;
  // The row starts with the entry from the list and then follows its own query, so a change in the
  // work renews this one action without loading the whole list again.
  const { data: action = listed } = useQuery({
    key: momentDetailKey(postId, "item", id),
    initialData: listed,
    invalidateOn: [workSource.onWorkChanged],
    load: () => source.loadWorkItemAction(postId, id),
  });
  const { workItem, executor, type } = action;
  // Judged by the refreshed action: once the work item is gone, or a member is the one who does
  // it, there is no run to ask for and the query below stays off.
  const isRun = workItem !== undefined && executor !== undefined && executor.type !== "MEMBER";
  const run = useQuery({
    key: momentDetailKey(postId, "run", id),
    enabled: isRun,
    invalidateOn: [workSource.onWorkChanged],
    // The two requests go one after the other, because the state of the run decides whether files
    // are asked for. While it is still going, `files` is empty; the reload after a later change
    // finds it ended and fetches them.
    async load() {
      // Takes the first execution as the latest, so it relies on the order in which the source
      // lists them. An empty list leaves `latest` undefined, which means no files request and no
      // badge.
      const [latest] = (await source.loadWorkItemExecution(postId, id)).executions;
      const hasEnded = latest && isTerminalExecutionState(latest.state);
      const files = hasEnded ? (await source.loadWorkItemFiles(postId, id, RESULT_PAGE)).items : [];
      return { latest, files };
    },
  }).data;
  return (
    <li className="py-2">
      <div className="flex min-w-0 items-center gap-2">
        {workItem ? (
          <>
            <WorkStatusIcon status={workItem.status} />
            <TextButton className="truncate font-normal text-ink" onClick={() => onOpenTask(workItem.id)}>
              <span className="mr-2 text-muted">{workItem.identifier}</span>
              {workItem.title}
            </TextButton>
          </>
        ) : (
          <span className="text-muted">{t("todayMoments.work.gone")}</span>
        )}
        <span className="ml-auto flex shrink-0 items-center gap-2 text-sm text-muted">
          {executor?.name ?? (type === "CONTINUE" && t("todayMoments.work.continued"))}
          {run?.latest && (
            <ExecutionStateBadge
              state={run.latest.state}
              waitsForModel={run.latest.waitsForModel}
              awaySince={run.latest.awaySince}
              omissions={run.latest.omissions}
            />
          )}
        </span>
      </div>
      {run && <Files source={source} files={run.files} />}
    </li>
  );
}

/** As many as a post itself brings along. */
const FIRST_ACTIONS = 3;

interface MomentWorkProps {
  readonly post: TodayMomentsPost;
  readonly source: MomentsSource;
  /**
   * Holds back only the request for work items; the actions that came with the post are shown
   * regardless.
   */
  readonly wanted: boolean;
}

/** The work that has begun with a moment stays under it. */
export function MomentWork({ post: { id, body, workActions }, source, wanted }: MomentWorkProps) {
  const t = useTranslate();
  // Goes one way: nothing sets it back, so the list stays open for as long as the component is
  // mounted.
  const [showsAll, setShowsAll] = useState(false);
  const items = useQuery({
    key: momentDetailKey(id, "items"),
    enabled: wanted,
    load: async () => (await source.loadWorkItemActionHistory(id, RESULT_PAGE)).items,
  }).data;
  const all = useQuery({
    key: momentDetailKey(id, "work"),
    enabled: showsAll,
    invalidateOn: [source.onChanged],
    load: async () => (await source.loadWorkActions(id, RESULT_PAGE)).items,
  });
  // Until the full list has arrived, or if it fails to, the post's own actions stay in place, so
  // the rows don't vanish after the click.
  const actions = (showsAll && all.data) || workActions;
  // Keeps an empty bordered box from showing; work items that are still loading count as none. It
  // has to stay below the hooks, which must run in the same order on every render.
  if (actions.length === 0 && !items?.length) return undefined;
  // A post that brought exactly three actions may have more, so it offers the full list; one that
  // brought two has shown them all.
  return (
    <ul data-slot="moment-work" className="mt-2 divide-y divide-line rounded-lg border border-line px-3">
      {actions.map((action) => (
        <CompanionWork key={action.id} action={action} body={body} source={source} />
      ))}
      {workActions.length === FIRST_ACTIONS && !showsAll && (
        <li className="py-1.5">
          <TextButton className="text-sm font-normal" onClick={() => setShowsAll(true)}>
            {t("todayMoments.work.all")}
          </TextButton>
        </li>
      )}
      {items?.map((action) => (
        <WorkItem key={action.id} action={action} source={source} />
      ))}
    </ul>
  );
}
