/*
 * Renders an icon button that opens a menu with one checkbox item for each column. It keeps no
 * state about the columns: `isShown` arrives with them, and a toggle only reports the id and the
 * new state through `onChange`, so a check mark moves once the caller passes changed columns.
 * Cancelling the select event is what keeps the menu from closing.
 */
import Columns3 from "lucide-react/icons/columns-3";
import { useTranslate } from "../../i18n/useTranslate.ts";
import {
  DropdownMenu,
  DropdownMenuCheckboxItem,
  DropdownMenuContent,
  DropdownMenuTrigger,
} from "../overlays/DropdownMenu.tsx";
import { Tooltip } from "../overlays/Tooltip.tsx";

interface ColumnMenuProps<Id extends string> {
  readonly columns: readonly { readonly id: Id; readonly header: string; readonly isShown: boolean }[];
  readonly onChange: (id: Id, isShown: boolean) => void;
}

/** Chooses a table's optional columns. It stays open, so that several can be changed. */
export function ColumnMenu<Id extends string>({ columns, onChange }: ColumnMenuProps<Id>) {
  const t = useTranslate();
  return (
    <DropdownMenu>
      <Tooltip content={t("members.columns")}>
        <DropdownMenuTrigger icon={Columns3} aria-label={t("members.columns")} />
      </Tooltip>
      <DropdownMenuContent align="end">
        {columns.map(({ id, header, isShown }) => (
          <DropdownMenuCheckboxItem
            key={id}
            checked={isShown}
            onSelect={(event) => event.preventDefault()}
            onCheckedChange={(checked) => onChange(id, checked)}
          >
            {header}
          </DropdownMenuCheckboxItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
