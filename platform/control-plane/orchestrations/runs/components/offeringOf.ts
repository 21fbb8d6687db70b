import { valueText } from "@corvane/client-sdk/orchestrations/typedValues.ts";
import { listOfferings, requireUsable, type Offering } from "../../../models/offerings.ts";
import { NodeFailure, type NodeContext } from "../component.ts";

/** Configurations name a model by its provider and its name; imported ones by its name alone. */
export function offeringOf(context: NodeContext, choice: unknown): Offering {
  const wanted = valueText(choice).trim();
  const offerings = listOfferings(context.plane, context.run, "CHAT").filter(
    ({ configuration, name }) => wanted === `${configuration.provider} ${name}` || wanted === name,
  );
  if (offerings.length === 0) throw new NodeFailure("ORCHESTRATION_MODEL_UNAVAILABLE");
  return requireUsable(offerings, context.caller());
}
