import { Combobox } from "../forms/Combobox.tsx";
import type { PickerProps } from "../forms/Select.tsx";
import { useMemberChoices } from "./useMemberChoices.tsx";

interface MemberFilterProps extends PickerProps {
  /** An actor's id; empty for everybody. */
  readonly value: string;
  readonly onValueChange: (actorId: string) => void;
  /** Such as "Any creator". */
  readonly everybody: string;
}

/** Narrows a list to what one member has done. */
export function MemberFilter({ everybody, ...picker }: MemberFilterProps) {
  const members = useMemberChoices();
  return <Combobox className="w-40" {...picker} choices={[{ value: "", label: everybody }, ...members]} />;
}
