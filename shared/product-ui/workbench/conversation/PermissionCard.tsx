import { readToolProtocol } from "@corvane/client-sdk/toolCalls/names.ts";
import { toolCallCard } from "@corvane/client-sdk/toolCalls/toolCallCard.ts";
import type { WorkbenchPermissionOption } from "@corvane/client-sdk/workbench/agent.ts";
import ShieldQuestionMark from "lucide-react/icons/shield-question-mark";
import { useId } from "react";
import { Button } from "../../components/buttons/Button.tsx";
import { TextButton } from "../../components/buttons/TextButton.tsx";
import { useLocale, useTranslate } from "../../i18n/useTranslate.ts";
import { ActionEntries } from "../../permissions/ActionEntries.tsx";
import { useScreen, useScreenState } from "../state/screen.ts";
import { decidePermission } from "../state/turnControl.ts";
import type { WorkbenchPermission } from "../types.ts";

interface PermissionCardProps {
  readonly request: WorkbenchPermission;
  /** How many more there are. */
  readonly waiting: number;
}

export function PermissionCard({ request, waiting }: PermissionCardProps) {
  const { screen, props } = useScreen();
  const resolving = useScreenState((state) => state.resolvingOption);
  return (
    <PermissionRequestCard
      request={request}
      waiting={waiting}
      resolving={resolving}
      onDecide={(option) => void decidePermission(screen, request, option)}
      onConfigureTool={props.onConfigureTool}
    />
  );
}

interface PermissionRequestCardProps extends PermissionCardProps {
  /** The option that is being sent. */
  readonly resolving: string | undefined;
  readonly onDecide: (option: WorkbenchPermissionOption) => void;
  readonly onConfigureTool?: ((connectionName: string, operationName: string) => void) | undefined;
}

/** The oldest open request. It never takes the focus: a key meant for the composer must not approve it. */
export function PermissionRequestCard({
  request,
  waiting,
  resolving,
  onDecide,
  onConfigureTool,
}: PermissionRequestCardProps) {
  const [t, locale] = [useTranslate(), useLocale()];
  const titleId = useId();
  const { toolCall, options, actor } = request;
  const card = request.card ?? toolCallCard(toolCall, locale);
  // A delegate's connectors are its own.
  const { connectionName, operationName = "" } = actor ? {} : readToolProtocol(toolCall);
  return (
    <section
      data-slot="permission-card"
      aria-labelledby={titleId}
      className="flex min-h-0 flex-col gap-2.5 rounded-xl border border-warning-ink/40 bg-surface p-3.5 shadow-raised animate-appear"
    >
      <div role="alert" className="flex items-center gap-2">
        <ShieldQuestionMark aria-hidden="true" className="size-4.5 shrink-0 text-warning-ink" />
        <h2 id={titleId} className="grow font-medium">
          {card.question}
          {actor && <span className="font-normal text-muted"> · {actor.name}</span>}
        </h2>
        {waiting > 0 && (
          <span className="text-sm text-muted">
            {t("desktop.workbench.permission.more", { count: waiting })}
          </span>
        )}
      </div>
      <div tabIndex={0} className="flex max-h-56 flex-col gap-2 overflow-y-auto *:shrink-0">
        <ActionEntries entries={card.entries} />
        {connectionName && onConfigureTool && (
          <TextButton
            className="self-start text-sm"
            onClick={() => onConfigureTool(connectionName, operationName)}
          >
            {t("desktop.workbench.permission.toolPolicy")}
          </TextButton>
        )}
      </div>
      <div className="flex flex-wrap justify-end gap-2">
        {options.toReversed().map((option) => (
          <Button
            key={option.id}
            data-option={option.kind}
            tone={
              option.kind === "allow_once"
                ? "primary"
                : option.kind === "reject_always"
                  ? "ghost"
                  : "secondary"
            }
            busy={resolving === option.id}
            onClick={() => onDecide(option)}
          >
            {option.kind === "allow_once"
              ? card.act
              : (option.kind === "reject_once" && card.refuse) ||
                t(`desktop.workbench.permission.${option.kind}`)}
          </Button>
        ))}
      </div>
    </section>
  );
}
