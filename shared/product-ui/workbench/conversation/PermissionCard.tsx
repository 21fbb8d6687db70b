/*
 * Shows a request for permission and passes the user's choice on. PermissionCard ties the card to
 * the screen: it works out the place, reads which option is being sent and decides through
 * decidePermission. PermissionRequestCard takes all of that as props and doesn't touch the screen,
 * so it can also be used where another source supplies the request. It sorts the request's options
 * by kind into the one action, the refusals and the lasting refusals of the frame.
 */
import { permissionCard, permissionPlace } from "@corvane/client-sdk/executions/permissionCard.ts";
import { readToolProtocol } from "@corvane/client-sdk/toolCalls/names.ts";
import type { ActionReaders } from "@corvane/client-sdk/toolCalls/actionCard.ts";
import type { WorkbenchPermissionOption } from "@corvane/client-sdk/workbench/agent.ts";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { ActionCardFrame, type Answer } from "../../permissions/ActionCardFrame.tsx";
import { selectedSession, useScreen, useScreenState, workingDirectory } from "../state/screen.ts";
import { decidePermission } from "../state/turnControl.ts";
import type { WorkbenchPermission } from "../types.ts";

interface PermissionCardProps {
  readonly request: WorkbenchPermission;
  /** How many more there are. */
  readonly waiting: number;
}

/**
 * Describes where the action would happen. Without a selected session, or one without an execution
 * location, the list is empty and the card names no place.
 */
function usePlace(request: WorkbenchPermission): readonly string[] {
  const t = useTranslate();
  const executionLocation = useScreenState((state) => selectedSession(state)?.executionLocation);
  // A missing working directory is treated as an empty path bound to the conversation.
  const { path = "", binding = "conversation" } = useScreenState(workingDirectory) ?? {};
  return executionLocation
    ? permissionPlace(request, { executionLocation, directory: path, directoryBinding: binding }, t)
    : [];
}

export function PermissionCard({ request, waiting }: PermissionCardProps) {
  const { screen, props } = useScreen();
  const place = usePlace(request);
  // Holds the id of an option, not its kind, and is compared with option.id below.
  const resolving = useScreenState((state) => state.resolvingOption);
  return (
    <PermissionRequestCard
      request={request}
      waiting={waiting}
      place={place}
      readers="own"
      resolving={resolving}
      onDecide={(option) => void decidePermission(screen, request, option)}
      onConfigureTool={props.onConfigureTool}
      onOpenTodo={props.onOpenTodo}
    />
  );
}

interface PermissionRequestCardProps extends PermissionCardProps {
  readonly place?: readonly string[];
  /**
   * PermissionCard passes "own" here; other users of the card must choose the value themselves.
   */
  readonly readers: ActionReaders;
  /** The option that is being sent. */
  readonly resolving: string | undefined;
  /**
   * Receives the whole option, so the caller has both its id and its kind.
   */
  readonly onDecide: (option: WorkbenchPermissionOption) => void;
  readonly onConfigureTool?: ((connectionName: string, operationName: string) => void) | undefined;
  readonly onOpenTodo?: ((todoId: string) => void) | undefined;
}

/** The oldest open request. */
export function PermissionRequestCard({
  request,
  waiting,
  place = [],
  readers,
  resolving,
  onDecide,
  onConfigureTool,
  onOpenTodo,
}: PermissionRequestCardProps) {
  const [t, locale] = [useTranslate(), useLocale()];
  const { toolCall, options, actor } = request;
  const card = permissionCard(request, t, locale);
  const { todoId } = card;
  // A delegate's connectors are its own.
  const { connectionName, operationName = "" } = actor ? {} : readToolProtocol(toolCall);
  // Builds the buttons for one kind, all with the same label. While option "a" is being sent, its
  // button is busy and the others are disabled, so a second answer can't be given meanwhile; with
  // resolving undefined, all of them can be used. Only allow_once is marked as granting.
  const answers = (kind: WorkbenchPermissionOption["kind"], label: string): Answer[] =>
    options
      .filter((option) => option.kind === kind)
      .map((option) => ({
        label,
        grants: kind === "allow_once",
        option: kind,
        busy: resolving === option.id,
        disabled: resolving !== undefined && resolving !== option.id,
        onChoose: () => onDecide(option),
      }));
  // The frame takes a single action, so only the first allow_once option is used, and act is
  // undefined if there is none. Refusals may be several. Options of a kind not asked for here get
  // no button.
  return (
    <ActionCardFrame
      slot="permission-card"
      card={card}
      origin={[actor?.name, ...place]}
      readers={readers}
      aside={waiting > 0 && t("desktop.workbench.permission.more", { count: waiting })}
      lasting={answers("reject_always", t("desktop.workbench.permission.reject_always"))}
      links={
        <>
          {connectionName && onConfigureTool && (
            <TextButton onClick={() => onConfigureTool(connectionName, operationName)}>
              {t("desktop.workbench.permission.toolPolicy")}
            </TextButton>
          )}
          {todoId !== undefined && onOpenTodo && (
            <TextButton onClick={() => onOpenTodo(todoId)}>{t("autoApproval.openTodo")}</TextButton>
          )}
        </>
      }
      refusals={answers("reject_once", card.refuse ?? t("desktop.workbench.permission.reject_once"))}
      act={answers("allow_once", card.act)[0]}
    />
  );
}
