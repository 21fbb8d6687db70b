import type { ValueFlowMetric } from "@corvane/client-sdk/valueFlows/records.ts";
import { useId } from "react";
import { Input, type InputProps } from "../components/forms/Input.tsx";

/** Any name. It proposes those of the flow's metrics, which count the numbers entered under them. */
export function MetricNameInput({
  metrics = [],
  ...rest
}: InputProps & { readonly metrics?: readonly ValueFlowMetric[] | undefined }) {
  const listId = useId();
  return (
    <>
      <Input list={listId} maxLength={100} {...rest} />
      <datalist id={listId}>
        {metrics.map(({ id, name }) => (
          <option key={id} value={name} />
        ))}
      </datalist>
    </>
  );
}
