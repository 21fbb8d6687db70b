/*
 * Lays out names and values in two columns, either from items written by hand or from the entries
 * of an object. Strings are shown as they are, other values as indented JSON, so null reads "null"
 * and an empty string becomes a dash.
 */
import type { ComponentProps, ReactNode } from "react";
import { cn } from "../cn.ts";

/** The properties of a record, as `DescriptionItem`s. */
export const DescriptionList = ({ className, ...rest }: ComponentProps<"dl">) => (
  <dl
    className={cn(
      "grid grid-cols-[fit-content(40%)_minmax(0,1fr)] items-baseline gap-x-8 gap-y-2.5",
      className,
    )}
    {...rest}
  />
);

/** The members of a record of any kind, as they are. */
export const DescriptionItems = ({ values }: { readonly values: object }) =>
  Object.entries(values).map(([name, value]: [string, unknown]) => (
    <DescriptionItem key={name} label={name}>
      {value !== "" && (
        <span className="wrap-anywhere whitespace-pre-wrap">
          {typeof value === "string" ? value : JSON.stringify(value, undefined, 2)}
        </span>
      )}
    </DescriptionItem>
  ));

/**
 * A fragment, because `dt` and `dd` must be direct children of the grid to fall into its columns.
 */
export const DescriptionItem = ({
  label,
  children,
}: {
  readonly label: string;
  /**
   * Null, undefined or false renders nothing, and the `dd` then matches `:empty` and shows the
   * dash.
   */
  readonly children?: ReactNode;
}) => (
  <>
    <dt className="text-sm wrap-anywhere text-muted">{label}</dt>
    <dd className="empty:text-muted empty:after:content-['—']">{children}</dd>
  </>
);
