/*
 * Pairs a right-aligned input that ends in MB with the parser for such text. The field hands on
 * the raw string, and parseSize is what turns it into a usable number.
 */
import { Input } from "../../components/forms/Input.tsx";

interface SizeFieldProps {
  readonly "aria-label": string;
  readonly value: string;
  readonly placeholder?: string | undefined;
  readonly onValueChange: (text: string) => void;
}

/** A number of megabytes. */
export const SizeField = ({ onValueChange, ...rest }: SizeFieldProps) => (
  <span className="relative inline-flex w-36">
    <Input
      inputMode="numeric"
      autoComplete="off"
      maxLength={5}
      className="pr-10 text-right tabular-nums"
      onValueChange={onValueChange}
      {...rest}
    />
    <span
      aria-hidden="true"
      className="pointer-events-none absolute inset-y-0 right-2.5 grid place-items-center text-sm text-muted"
    >
      MB
    </span>
  </span>
);

/** Nothing for anything but a whole number from 1 to the maximum. */
export function parseSize(text: string, maximum: number): number | undefined {
  // Text that fails the pattern becomes 0 and so falls below the range. With a maximum of 100, "
  // 20 " gives 20, while "1.5", "0" and "101" give undefined.
  const size = /^\d{1,5}$/.test(text.trim()) ? Number(text) : 0;
  return size >= 1 && size <= maximum ? size : undefined;
}
