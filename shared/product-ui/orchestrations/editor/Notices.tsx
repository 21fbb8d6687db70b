/*
 * Shows notices over the canvas for what the session's store reports: edits that are blocked,
 * archived, held or refused, and a colleague's change. The buttons answer through the session or
 * ask the caller to show nodes, and a notice goes away once the store no longer reports its state.
 * For a colleague's change, the contested fields are split by whose value the graph holds, and the
 * user can swap in the other one or bring deleted nodes back. Both go through the session as
 * ordinary edits and then dismiss the notice.
 */
import type { OrchestrationNode } from "@corvane/client-sdk/orchestrations/graph.ts";
import { nodeName } from "@corvane/client-sdk/orchestrations/nodeNames.ts";
import { ownValue, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import type { Formatter, Translate } from "@corvane/localization";
import X from "lucide-react/icons/x";
import type { ReactNode } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { IconButton } from "../../components/buttons/IconButton.tsx";
import { Alert } from "../../components/feedback/Alert.tsx";
import { useStore } from "../../data/store.ts";
import { useFormat, useTranslate } from "../../i18n/useTranslate.ts";
import { useEditor } from "./context.ts";
import { isEqual, type ContestedField } from "./session/difference.ts";
import type { ColleagueChange } from "./session/session.ts";

/**
 * An id that memberName doesn't know gives undefined, and the notice then uses a general word for
 * the person.
 */
interface NoticesProps {
  readonly memberName: (actorId: string) => string | undefined;
  readonly onShow: (nodeIds: readonly string[]) => void;
  readonly problemText: (failure: unknown) => string;
}

/**
 * Goes through the nodes rather than the ids, so names come in the graph's order, a repeated id
 * counts once and an id without a node is left out. For ids b, a, b and nodes a, b, c the list
 * names a and b.
 */
const namesOfNodes = (
  nodeIds: readonly string[],
  nodes: readonly OrchestrationNode[],
  t: Translate,
  format: Formatter,
): string => {
  const ids = new Set(nodeIds);
  return format.list(nodes.flatMap((node) => (ids.has(node.id) ? [nodeName(node, nodes, t)] : [])));
};

/** What somebody else did to the graph, with what it means for the user's own edits. */
function ColleagueNotice({
  change,
  memberName,
  onShow,
}: Pick<NoticesProps, "memberName" | "onShow"> & { readonly change: ColleagueChange }) {
  const [t, format] = [useTranslate(), useFormat()];
  const { session, isEditable } = useEditor();
  // The session takes no edits meanwhile, and what would be lost with the notice exists nowhere else.
  const disabled = useStore(session.store, (state) => state.isHistoryPending);
  const { changedBy, nodeIds, contested, deletedNodes } = change;
  const name = (changedBy && memberName(changedBy)) ?? t("orchestration.notice.somebody");
  const dismiss = () => session.dismissColleagueChange();
  // Holds the graph as it is now, which may have moved on since the change was recorded. The
  // filters below use it to leave out nodes that are gone.
  const nodes = new Map(session.definition.nodes.map((node) => [node.id, node]));
  // Ids whose node no longer exists can't be shown. If none is left, the button for showing them
  // goes too.
  const changed = nodeIds.filter((id) => nodes.has(id));
  // A field is dropped once its node is gone. A field that lost the user's value is also dropped
  // when the graph holds that value again: with mine 5 it stays listed while the config says 8,
  // and disappears when the config says 5.
  const present = contested.filter(({ nodeId, field, mine, isMine }) => {
    const node = nodes.get(nodeId);
    // They may have given it back.
    return node && (isMine || !isEqual(ownValue(node.config, field), mine));
  });
  // In these fields the graph has the user's value, so the notice offers theirs. For the replaced
  // ones it is the other way round.
  const kept = present.filter(({ isMine }) => isMine);
  const replaced = present.filter(({ isMine }) => !isMine);
  const namesOf = (fields: readonly ContestedField[]) =>
    namesOfNodes(
      fields.map(({ nodeId }) => nodeId),
      session.definition.nodes,
      t,
      format,
    );
  // Builds one complete config for each node, so that several fields of the same node end up in a
  // single command.
  const take = (fields: readonly ContestedField[], whose: "mine" | "theirs") => {
    const configs = new Map<string, ValueRecord>();
    for (const { nodeId, field, [whose]: value } of fields) {
      // Starts from the config built so far, and from the graph's own for a node's first field.
      // Starting from the graph each time would lose the fields already taken. The field itself is
      // left out here and put back below if it has a value.
      const { [field]: _present, ...rest } = configs.get(nodeId) ?? nodes.get(nodeId)?.config ?? {};
      // An undefined value means that the field was absent, so it stays out instead of being
      // stored as undefined. From {a: 1, b: 2}, taking a as 5 and b as undefined gives {b: 2, a:
      // 5} and then {a: 5}.
      configs.set(nodeId, value === undefined ? rest : { ...rest, [field]: value });
    }
    // One call carries the commands for all nodes concerned.
    session.edit(
      ...[...configs].flatMap(([nodeId, config]) =>
        nodes.has(nodeId) ? [{ type: "UPDATE_NODE", nodeId, config } as const] : [],
      ),
    );
    // Comes after the edit, since the values to choose from live in the notice's change.
    dismiss();
  };
  const bringBack = () => {
    // A node returns to its group if the graph still has that group. Otherwise the groupId is left
    // off, so that the node doesn't refer to a group that isn't there.
    session.edit(
      ...deletedNodes.map(({ groupId, ...node }) => ({
        type: "ADD_NODE" as const,
        node: groupId !== undefined && nodes.has(groupId) ? { ...node, groupId } : node,
      })),
    );
    // The ids can be found in the graph once the edit has added the nodes.
    onShow(deletedNodes.map(({ id }) => id));
    dismiss();
  };
  return (
    <Alert
      tone={present.length + deletedNodes.length > 0 ? "warning" : "info"}
      className="shadow-overlay"
      action={
        <span className="flex items-center gap-1">
          {changed.length > 0 && (
            <Button size="compact" onClick={() => onShow(changed)}>
              {t("orchestration.notice.show")}
            </Button>
          )}
          {isEditable && replaced.length > 0 && (
            <Button size="compact" disabled={disabled} onClick={() => take(replaced, "mine")}>
              {t("orchestration.notice.takeMine")}
            </Button>
          )}
          {isEditable && kept.length > 0 && (
            <Button size="compact" disabled={disabled} onClick={() => take(kept, "theirs")}>
              {t("orchestration.notice.takeTheirs")}
            </Button>
          )}
          {isEditable && deletedNodes.length > 0 && (
            <Button size="compact" disabled={disabled} onClick={bringBack}>
              {t("orchestration.notice.bringBack")}
            </Button>
          )}
          <IconButton size="compact" icon={X} label={t("common.close")} onClick={dismiss} />
        </span>
      }
    >
      <p>
        {replaced.length > 0
          ? t("orchestration.notice.replaced", { name, nodes: namesOf(replaced) })
          : t("orchestration.notice.changed", { name })}
      </p>
      {kept.length > 0 && (
        <p className="text-sm">{t("orchestration.notice.contested", { nodes: namesOf(kept) })}</p>
      )}
      {deletedNodes.length > 0 && (
        <p className="text-sm">
          {t("orchestration.notice.deleted", {
            nodes: format.list(deletedNodes.map((node) => nodeName(node, deletedNodes, t))),
          })}
        </p>
      )}
    </Alert>
  );
}

/** Edits that aren't in the graph, and what their user can do about it. */
const UnsavedNotice = ({
  children,
  actions,
}: {
  readonly children: ReactNode;
  readonly actions: ReactNode;
}) => (
  <Alert className="shadow-overlay" action={<span className="flex items-center gap-1">{actions}</span>}>
    {children}
  </Alert>
);

/** Over the canvas, which must not move under the pointer: whatever the user has to know of the graph's state. */
export function Notices({ memberName, onShow, problemText }: NoticesProps) {
  const [t, format] = [useTranslate(), useFormat()];
  const { session, isEditable } = useEditor();
  const status = useStore(session.store, (state) => state.status);
  const change = useStore(session.store, (state) => state.colleagueChange);
  // The message counts all refused entries but gives the reason of the last one: with two of them
  // it says 2 and explains the second failure.
  const refused = useStore(session.store, (state) => state.refused);
  const heldNodeIds = useStore(session.store, (state) => state.heldNodeIds);
  // Offered in an editable graph, and held back while the status is blocked, so that the two
  // notices about unsaved edits don't stand together.
  const archived = useStore(session.store, (state) => state.archived);
  // Applies to the buttons that put edits back into the graph. Discarding, showing nodes and the
  // blocked notice's own actions stay available.
  const disabled = useStore(session.store, (state) => state.isHistoryPending);
  return (
    <div
      // Beside the assistant's button, which may stand at either edge.
      className="absolute inset-x-3 bottom-16 z-20 grid w-fit max-w-160 gap-2 group-has-data-[launcher=left]/canvas:left-44 group-has-data-[launcher=right]/canvas:right-44"
    >
      {status === "blocked" && (
        <UnsavedNotice
          actions={
            <>
              <Button size="compact" onClick={() => void session.queue.flush()}>
                {t("common.retry")}
              </Button>
              <Button size="compact" onClick={() => session.putAside()}>
                {t("orchestration.notice.putAside")}
              </Button>
            </>
          }
        >
          {t("orchestration.notice.blocked")}
        </UnsavedNotice>
      )}
      {isEditable && archived.length > 0 && status !== "blocked" && (
        <UnsavedNotice
          actions={
            <>
              <Button size="compact" disabled={disabled} onClick={() => session.bringBackArchived()}>
                {t("orchestration.notice.bringBackEdits")}
              </Button>
              <Button size="compact" onClick={() => session.dismissArchived()}>
                {t("orchestration.build.discard")}
              </Button>
            </>
          }
        >
          {t("orchestration.notice.archived")}
        </UnsavedNotice>
      )}
      {heldNodeIds.length > 0 && (
        <UnsavedNotice
          actions={
            <>
              <Button size="compact" onClick={() => onShow(heldNodeIds)}>
                {t("orchestration.notice.show")}
              </Button>
              <Button size="compact" onClick={() => session.giveUpHeld()}>
                {t("orchestration.build.discard")}
              </Button>
            </>
          }
        >
          {t("orchestration.notice.held", {
            nodes: namesOfNodes(heldNodeIds, session.definition.nodes, t, format),
          })}
        </UnsavedNotice>
      )}
      {refused.length > 0 && (
        <UnsavedNotice
          actions={
            <>
              <Button size="compact" disabled={disabled} onClick={() => session.retryRefused()}>
                {t("common.retry")}
              </Button>
              <Button size="compact" onClick={() => session.dismissRefused()}>
                {t("orchestration.build.discard")}
              </Button>
            </>
          }
        >
          {t("orchestration.notice.refused", {
            count: refused.length,
            reason: problemText(refused.at(-1)?.failure),
          })}
        </UnsavedNotice>
      )}
      {change && <ColleagueNotice change={change} memberName={memberName} onShow={onShow} />}
    </div>
  );
}
