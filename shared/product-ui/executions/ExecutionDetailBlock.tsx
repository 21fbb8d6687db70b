/*
 * Shows a text in an output box with an optional label above it, breaking long words anywhere so
 * that paths or identifiers cannot widen the layout.
 */
import { OutputBox } from "../transcript/activity/ActivityRow.tsx";

interface ExecutionDetailBlockProps {
  readonly body: string;
  readonly label?: string | undefined;
  readonly danger?: boolean | undefined;
}

export const ExecutionDetailBlock = ({ body, label, danger = false }: ExecutionDetailBlockProps) => (
  <div className="min-w-0">
    {label && <p className="mb-0.5 text-xs text-muted">{label}</p>}
    <OutputBox>
      <span className={danger ? "wrap-anywhere text-danger-ink" : "wrap-anywhere"}>{body}</span>
    </OutputBox>
  </div>
);
