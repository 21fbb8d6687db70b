import { OutputMessage } from "@corvane/client-sdk/text/redaction.ts";
import type { WorkbenchEngine, WorkbenchResidentSession } from "../engine/state.ts";
import { sameWorkbenchActor } from "../records/history.ts";
import { recordMessage, type Message } from "../records/recording.ts";

/** A message of the agent that may go on. */
export interface OpenMessage {
  message: Message;
  readonly output: OutputMessage;
  rest?: NodeJS.Timeout;
}

/** A message that rests for so long is shown to its last letter, also when its writer says nothing more. */
const REST_MS = 3000;

const isSame = (a: Message, b: Message) =>
  a.kind === b.kind && a.messageId === b.messageId && sameWorkbenchActor(a.actor, b.actor);

/** What of a message's next piece can be shown. The rest comes with the next one, or when the message ends. */
export function continueOpenMessage(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  message: Message,
): string {
  const { openMessages } = resident;
  const open = [...openMessages].find((each) => isSame(each.message, message)) ?? {
    message,
    output: new OutputMessage(),
  };
  openMessages.add(open);
  open.message = message;
  clearTimeout(open.rest);
  const end = () => void endOpenMessages(engine, resident, (each) => each === open).catch(() => undefined);
  open.rest = setTimeout(end, REST_MS).unref();
  return open.output.push(message.text);
}

export async function endOpenMessages(
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  isOver: (open: OpenMessage) => boolean = () => true,
): Promise<void> {
  for (const open of [...resident.openMessages].filter(isOver)) {
    resident.openMessages.delete(open);
    clearTimeout(open.rest);
    const text = open.output.flush();
    if (text === "") continue;
    const rest = { ...open.message, text, attachments: [] };
    await engine.records.mutate(resident.session, (session) =>
      resident.detached ? undefined : recordMessage(session, rest, engine.now()),
    );
    resident.stream.push(rest);
  }
}

/** For an event after which its writer goes on with another message, if it isn't a piece of the same. */
export const endMessagesBefore = (
  engine: WorkbenchEngine,
  resident: WorkbenchResidentSession,
  event: Pick<Message, "actor"> & { readonly kind: string; readonly messageId?: string },
): Promise<void> =>
  endOpenMessages(
    engine,
    resident,
    ({ message }) =>
      sameWorkbenchActor(message.actor, event.actor) &&
      (message.kind !== event.kind || message.messageId !== event.messageId),
  );
