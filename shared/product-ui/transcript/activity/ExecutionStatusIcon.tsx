/*
 * Maps an execution status to an icon, with a plain circle for any status it does not list, so an
 * unfamiliar value still renders.
 */
import Check from "lucide-react/icons/check";
import Circle from "lucide-react/icons/circle";
import CircleX from "lucide-react/icons/circle-x";
import { Spinner } from "../../components/feedback/Spinner.tsx";

export function ExecutionStatusIcon({ status }: { readonly status: string }) {
  if (status === "completed")
    return <Check aria-hidden="true" size={14} className="shrink-0 text-success-ink" />;
  if (["running", "claimed", "ready"].includes(status))
    return <Spinner className="size-3.5 text-accent-ink" />;
  if (["failed", "blocked", "cancelled"].includes(status))
    return <CircleX aria-hidden="true" size={14} className="shrink-0 text-danger-ink" />;
  // The 10-pixel circle has a small margin on both sides, which brings it to the 14-pixel width of
  // the other icons.
  return <Circle aria-hidden="true" size={10} className="mx-0.5 shrink-0 text-edge" />;
}
