import { boundedJsonRecord } from "@corvane/client-sdk/validation/boundedJson.ts";
import { ownValue, type ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { isEqual } from "./difference.ts";

const MAX_CONFIGURATION_DEPTH = 32;

/** Without the members that have no value; undefined when no command could carry the configuration. */
export function storableConfiguration(configuration: ValueRecord): ValueRecord | undefined {
  try {
    const copy: unknown = JSON.parse(JSON.stringify(configuration));
    return boundedJsonRecord(copy, "TOO_LARGE", { maxDepth: MAX_CONFIGURATION_DEPTH });
  } catch {
    return undefined;
  }
}

export interface DividedConfiguration {
  readonly sent: ValueRecord;
  /** Too long or too deep to be sent. Its user goes on seeing it, until it fits or is given up. */
  readonly held?: ValueRecord;
}

/** `present` is what the graph has, which keeps its own values of what can't be sent. */
export function divideConfiguration(config: ValueRecord, present: ValueRecord): DividedConfiguration {
  const whole = storableConfiguration(config);
  if (whole) return { sent: whole };
  const isHeld = ([field, value]: readonly [string, unknown]) => !storableConfiguration({ [field]: value });
  const entries = Object.entries(config);
  const sent = storableConfiguration(
    Object.fromEntries(
      entries.flatMap((entry) => {
        if (!isHeld(entry)) return [entry];
        const [field] = entry;
        return Object.hasOwn(present, field) ? [[field, present[field]]] : [];
      }),
    ),
  );
  if (sent) return { sent, held: Object.fromEntries(entries.filter(isHeld)) };
  // Each would fit by itself.
  const changed = entries.filter(([field, value]) => !isEqual(ownValue(present, field), value));
  return { sent: present, held: Object.fromEntries(changed) };
}
