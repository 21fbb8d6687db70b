const RESEND_PREFIX = "workbench:resend:";
const SEPARATOR = "\n\n";

/** What is put before a message when it is sent again. */
const LEAD_INS: readonly { readonly start: string; readonly end?: string }[] = [
  { start: "Continue with the user's request:" },
  { start: "<context>", end: "</context>" },
];

interface Item {
  readonly kind: string;
  readonly messageId?: string | undefined;
  readonly text?: string | undefined;
}

function isEchoOf(plain: string | undefined, text: string): boolean {
  const at = text.indexOf(SEPARATOR);
  if (at < 0 || text.slice(at + SEPARATOR.length) !== plain) return false;
  const lead = text.slice(0, at);
  return LEAD_INS.some(({ start, end }) =>
    end === undefined
      ? lead === start
      : lead.startsWith(start) && lead.endsWith(end) && lead.length > start.length + end.length,
  );
}

/** A message that was sent again behind a lead-in is shown once, as the user wrote it. */
export function hideWrappedUserMessageEchoes<Entry extends Item>(items: readonly Entry[]): Entry[] {
  let plain: string | undefined;
  return items.filter((item) => {
    const { kind, messageId, text } = item;
    if (kind !== "user-message" || text === undefined) return true;
    if (messageId?.startsWith(RESEND_PREFIX)) return !isEchoOf(plain, text);
    plain = text;
    return true;
  });
}
