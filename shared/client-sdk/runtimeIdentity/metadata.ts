import * as z from "zod/mini";
import { integer, line, list, mapped, multiline, sha256Hex, uniqueBy } from "../validation/schemas.ts";

/** What a runtime announces about itself, and its normal form. */

const TOOL_HEALTH = ["HEALTHY", "DEGRADED", "UNAVAILABLE"] as const;

export interface RuntimeToolCapability {
  readonly protocolFamily: string;
  readonly health: (typeof TOOL_HEALTH)[number];
  readonly executablePath: string;
  readonly version?: string;
  readonly models: readonly string[];
}

export interface RuntimeRegistrationMetadata {
  readonly displayName: string;
  readonly runnerVersion: string;
  readonly agenticRuntimeVersion?: string;
  readonly binaryHashes: Readonly<Record<string, string>>;
  readonly capabilityAttestation: string;
  readonly totalSlots: number;
  readonly availableSlots: number;
  readonly tools: readonly RuntimeToolCapability[];
}

/** A space sorts before digits and letters, which is where the underscore belongs. */
const familyKey = ({ protocolFamily }: RuntimeToolCapability) =>
  protocolFamily.toUpperCase().replaceAll("_", " ");

export const sortTools = (tools: readonly RuntimeToolCapability[]): RuntimeToolCapability[] =>
  tools.toSorted((one, other) => (familyKey(one) < familyKey(other) ? -1 : 1));

/** Without duplicates and sorted by UTF-16 code units; the limit applies to what remains. */
export const sortedLines = (maxLength: number, maxCount: number) =>
  mapped(list(line(maxLength)), (lines) => [...new Set(lines)].toSorted()).check(
    z.refine((lines) => lines.length <= maxCount),
  );

const toolSchema = z.lazy(() =>
  z.object({
    protocolFamily: line(80).check(z.toUpperCase(), z.regex(/^[A-Z][A-Z0-9_]{1,79}$/)),
    health: z.enum(TOOL_HEALTH),
    executablePath: line(4096),
    version: z._default(multiline(120), ""),
    models: sortedLines(240, 512),
  }),
);

/** What both a proof and a heartbeat carry. */
export const runtimeBuildFields = () => ({
  runnerVersion: line(80),
  agenticRuntimeVersion: z._default(multiline(80), ""),
  totalSlots: integer(1, 1024),
  binaryHashes: mapped(
    z.record(line(120), sha256Hex).check(z.refine((hashes) => Object.keys(hashes).length <= 64)),
    (hashes) =>
      Object.fromEntries(Object.entries(hashes).toSorted(([one], [other]) => one.localeCompare(other))),
  ),
  capabilityAttestation: sha256Hex,
});

/** What only a heartbeat carries. */
export const runtimeCapacityFields = () => ({
  availableSlots: integer(0, 1024),
  tools: mapped(list(toolSchema, 64).check(uniqueBy(({ protocolFamily }) => protocolFamily)), sortTools),
});

export const slotsFit = (slots: { availableSlots: number; totalSlots: number }): boolean =>
  slots.availableSlots <= slots.totalSlots;

export const metadataSchema = z.lazy(() =>
  z
    .object({ displayName: line(120), ...runtimeBuildFields(), ...runtimeCapacityFields() })
    .check(z.refine(slotsFit)),
);
