import * as z from "zod/mini";
import { count, line, list, multiline, uniqueBy, uuid } from "../validation/schemas.ts";

export const personnelKinds = ["positions", "groups"] as const;
export type PersonnelKind = (typeof personnelKinds)[number];

const personnelInput = z.lazy(() =>
  z.strictObject({
    name: line(100),
    code: line(64),
    description: multiline(500),
    enabled: z.boolean(),
    /** Of a group. Positions are assigned on the member. */
    memberIds: z.optional(list(uuid, 10_000).check(uniqueBy())),
  }),
);

export type PersonnelInput = z.infer<typeof personnelInput>;

export interface PersonnelEntry extends PersonnelInput {
  readonly id: string;
  readonly version: number;
}

export interface PersonnelPage {
  readonly items: readonly PersonnelEntry[];
  readonly total: number;
  readonly page: number;
  readonly pageSize: number;
}

export const workspacePersonnelCall = z.lazy(() => {
  const kind = z.enum(personnelKinds);
  return z.discriminatedUnion("action", [
    z.strictObject({
      action: z.literal("list"),
      kind,
      query: z.optional(line(200, 0)),
      enabled: z.optional(z.boolean()),
      page: z.optional(count),
      pageSize: z.optional(count),
    }),
    z.strictObject({ action: z.literal("create"), kind, input: personnelInput }),
    z.strictObject({ action: z.literal("update"), kind, id: uuid, version: count, input: personnelInput }),
    z.strictObject({ action: z.literal("delete"), kind, id: uuid, version: count }),
  ]);
});

export type WorkspacePersonnelCall = z.infer<typeof workspacePersonnelCall>;

export interface WorkspacePersonnelResults {
  readonly list: PersonnelPage;
  readonly create: PersonnelEntry;
  readonly update: PersonnelEntry;
  readonly delete: void;
}
