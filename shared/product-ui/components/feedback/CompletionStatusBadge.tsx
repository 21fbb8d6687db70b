import { Badge } from "./Badge.tsx";

/** Whether something that people work through is done. */
export const CompletionStatusBadge = ({
  status,
  label,
}: {
  readonly status: string;
  readonly label: string;
}) => (
  <Badge dot tone={status === "COMPLETED" ? "success" : "neutral"}>
    {label}
  </Badge>
);
