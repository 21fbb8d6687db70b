import type { TextSheet } from "@corvane/client-sdk/documents/spreadsheet/writer.ts";
import type {
  ImportPreview,
  ImportRowResult,
  ImportWorkbook,
} from "@corvane/client-sdk/memberships/imports.ts";
import type { Choice } from "../../components/forms/choice.tsx";
import type { Column } from "../../components/lists/DataTable.tsx";
import type { ImportAction } from "../commands.ts";

/** What differs between importing members and importing organizations. */
export interface ImportKind<Mode extends string, Row, Result extends ImportRowResult> {
  readonly title: string;
  readonly modes: readonly Choice<Mode>[];
  /** The header of the column that a sheet must have. */
  readonly keyColumn: string;
  /** Whether the valid rows can be imported while others have errors. */
  readonly allowsPartial: boolean;
  readonly errorPrefix: "members.import.error" | "organizations.import.error";
  readonly read: (file: File) => Promise<ImportWorkbook<Row>>;
  readonly template: () => Promise<readonly TextSheet[]>;
  readonly action: ImportAction<Mode, Row, ImportPreview<Result>>;
  readonly columns: (rows: readonly Row[]) => readonly Column<Result>[];
  /** What happens to a row without errors. */
  readonly outcome: (row: Result) => string;
}
