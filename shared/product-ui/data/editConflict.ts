import type { Translate } from "@corvane/localization";

/** Somebody else has changed the same fields since the form was opened. Saving again replaces what stands there now. */
export class EditConflict extends Error {
  /** With the fields' labels. */
  readonly standing: readonly (readonly [label: string, value: string | boolean])[];

  constructor(standing: EditConflict["standing"]) {
    super("VERSION_CONFLICT");
    this.standing = standing;
  }
}

export const editConflictText = ({ standing }: EditConflict, t: Translate): string =>
  [
    t("common.editConflict"),
    ...standing.map(([name, value]) => {
      const text = typeof value === "boolean" ? t(value ? "common.on" : "common.off") : value.trim();
      return t("common.editConflict.field", { name, value: text || t("common.none") });
    }),
  ].join("\n");
