/*
 * Draws a round mail icon, hidden from screen readers because it is mere decoration.
 */
import MailOpen from "lucide-react/icons/mail-open";

export const InvitationBadge = () => (
  <span
    aria-hidden="true"
    className="mb-4 grid size-11 shrink-0 place-items-center rounded-full bg-accent-soft text-accent-ink"
  >
    <MailOpen className="size-5" />
  </span>
);
