/*
 * Draws the session's state over the canvas: a blocked queue, refused edits and what a colleague
 * has changed, which can all show at once. `Notices` reads them from the session's store and
 * passes a colleague's change on to `ColleagueNotice`. The buttons there answer with ordinary
 * session edits, so what they do is queued, sent and undone like the user's other work. Closing a
 * notice clears its entry in the store.
 */
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { Button } from "@corvane/product-ui/components/buttons/Button.tsx";
import { IconButton } from "@corvane/product-ui/components/buttons/IconButton.tsx";
import { Alert } from "@corvane/product-ui/components/feedback/Alert.tsx";
import { useStore } from "@corvane/product-ui/data/store.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import X from "lucide-react/icons/x";
import { useEditor } from "./context.ts";
import type { ColleagueChange } from "./session/session.ts";
import { nodeName } from "./validation/labels.ts";

interface NoticesProps {
  readonly memberName: (actorId: string) => string | undefined;
  readonly onShow: (nodeIds: readonly string[]) => void;
  readonly problemText: (failure: unknown) => string;
}

/** What somebody else did to the graph, with what it means for the user's own edits. */
function ColleagueNotice({
  change,
  memberName,
  onShow,
}: Pick<NoticesProps, "memberName" | "onShow"> & { readonly change: ColleagueChange }) {
  const t = useTranslate();
  const { session, isEditable } = useEditor();
  const { changedBy, nodeIds, contested, deletedNodes } = change;
  // An unknown author and an actor who is no longer found among the members both end up as
  // "somebody".
  const name = (changedBy && memberName(changedBy)) ?? t("orchestration.notice.somebody");
  const dismiss = () => session.dismissColleagueChange();
  const nodes = new Map(session.definition.nodes.map((node) => [node.id, node]));
  // Nodes that have gone since can't be shown, so the button for it needs at least one that is
  // left.
  const present = nodeIds.filter((id) => nodes.has(id));
  // Two contested fields of one node name it once. A node that is gone gives no name, and with no
  // names left the text and its button disappear.
  const contestedNames = [...new Set(contested.map(({ nodeId }) => nodeId))].flatMap((id) => {
    const node = nodes.get(id);
    return node ? [nodeName(node, t)] : [];
  });
  const takeTheirs = () => {
    const configs = new Map<string, ValueRecord>();
    for (const { nodeId, field, theirs } of contested) {
      // Starts from what an earlier round made of this node, so that with `prompt` and `model`
      // both contested the second field doesn't bring back the user's value of the first. An
      // undefined `theirs` means that they removed the field, so it is left out altogether.
      const { [field]: _mine, ...rest } = configs.get(nodeId) ?? nodes.get(nodeId)?.config ?? {};
      configs.set(nodeId, theirs === undefined ? rest : { ...rest, [field]: theirs });
    }
    // One call makes one undo step of all nodes. With nothing to update, `edit` gets no commands
    // and does nothing.
    session.edit(
      ...[...configs].flatMap(([nodeId, config]) =>
        nodes.has(nodeId) ? [{ type: "UPDATE_NODE", nodeId, config } as const] : [],
      ),
    );
    dismiss();
  };
  const bringBack = () => {
    // A node returns to its group only if that group is still in the graph; otherwise it comes
    // back on its own, without a `groupId` that points nowhere.
    session.edit(
      ...deletedNodes.map(({ groupId, ...node }) => ({
        type: "ADD_NODE" as const,
        node: groupId !== undefined && nodes.has(groupId) ? { ...node, groupId } : node,
      })),
    );
    // Comes after the edit, which puts the nodes into the session's definition before it returns.
    onShow(deletedNodes.map(({ id }) => id));
    dismiss();
  };
  // The warning tone is for changes that touch the user's own edits: one contested field is
  // enough, while a colleague's unrelated change stays an info.
  return (
    <Alert
      tone={contested.length + deletedNodes.length > 0 ? "warning" : "info"}
      className="shadow-overlay"
      action={
        <span className="flex items-center gap-1">
          {present.length > 0 && (
            <Button size="compact" onClick={() => onShow(present)}>
              {t("orchestration.notice.show")}
            </Button>
          )}
          {isEditable && contestedNames.length > 0 && (
            <Button size="compact" onClick={takeTheirs}>
              {t("orchestration.notice.takeTheirs")}
            </Button>
          )}
          {isEditable && deletedNodes.length > 0 && (
            <Button size="compact" onClick={bringBack}>
              {t("orchestration.notice.bringBack")}
            </Button>
          )}
          <IconButton size="compact" icon={X} label={t("common.close")} onClick={dismiss} />
        </span>
      }
    >
      <p>{t("orchestration.notice.changed", { name })}</p>
      {contestedNames.length > 0 && (
        <p className="text-sm">{t("orchestration.notice.contested", { nodes: contestedNames.join("、") })}</p>
      )}
      {deletedNodes.length > 0 && (
        <p className="text-sm">
          {t("orchestration.notice.deleted", {
            nodes: deletedNodes.map((node) => nodeName(node, t)).join("、"),
          })}
        </p>
      )}
    </Alert>
  );
}

/** Over the canvas, which must not move under the pointer: whatever the user has to know of the graph's state. */
export function Notices({ memberName, onShow, problemText }: NoticesProps) {
  const t = useTranslate();
  const { session } = useEditor();
  const status = useStore(session.store, (state) => state.status);
  const change = useStore(session.store, (state) => state.colleagueChange);
  const refused = useStore(session.store, (state) => state.refused);
  return (
    <div className="absolute bottom-16 left-3 z-20 mr-3 grid max-w-160 gap-2">
      {status === "blocked" && <Alert className="shadow-overlay">{t("orchestration.notice.blocked")}</Alert>}
      {refused && (
        <Alert
          className="shadow-overlay"
          action={
            <span className="flex items-center gap-1">
              <Button size="compact" onClick={() => session.retryRefused()}>
                {t("common.retry")}
              </Button>
              <IconButton
                size="compact"
                icon={X}
                label={t("common.close")}
                onClick={() => session.dismissRefused()}
              />
            </span>
          }
        >
          {t("orchestration.notice.refused", { reason: problemText(refused.failure) })}
        </Alert>
      )}
      {change && <ColleagueNotice change={change} memberName={memberName} onShow={onShow} />}
    </div>
  );
}
