/*
 * Offers a daily limit as a select of preset numbers and hands the choice back as a number. The
 * select works with strings, so the value is converted on the way in and out.
 */
import { Select } from "../../components/forms/Select.tsx";
import { SettingsRow } from "../../components/layout/Settings.tsx";
import { useTranslate } from "../../i18n/useTranslate.ts";

interface DailyLimitRowProps {
  readonly label: string;
  readonly value: number;
  /** A stored value that is none of them is offered too. */
  readonly limits: readonly number[];
  readonly onChange: (limit: number) => void;
}

/**
 * With limits 3, 5, 8, 12 and a stored 7 the choices are 3, 5, 7, 8, 12; a stored 5 is not listed
 * twice, thanks to the set.
 */
export function DailyLimitRow({ label, value, limits, onChange }: DailyLimitRowProps) {
  const t = useTranslate();
  return (
    <SettingsRow label={label}>
      <Select
        className="w-36"
        value={String(value)}
        onValueChange={(next) => onChange(Number(next))}
        choices={[...new Set([...limits, value])]
          .toSorted((one, other) => one - other)
          .map((count) => ({ value: String(count), label: t("todayHome.settings.perDay", { count }) }))}
      />
    </SettingsRow>
  );
}
