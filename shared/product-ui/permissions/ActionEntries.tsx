/*
 * Draws what an action will do as a stack of blocks. `grouped` gathers neighbouring fields into
 * arrays for `Fields`, and the other entries go one by one to `Entry`, which picks the markup by
 * `kind`. `FoldedText` and `ChangedLines` apply `visibleText` themselves and so get raw strings,
 * while `Marked` and `isolatedWords` are given strings that have already been through it.
 */
import type { ActionEntry } from "@corvane/client-sdk/toolCalls/actionCard.ts";
import { visibleText } from "@corvane/client-sdk/text/visibleText.ts";
import Eye from "lucide-react/icons/eye";
import type { ReactNode } from "react";
import { IconButton } from "../components/buttons/IconButton.tsx";
import { cn } from "../components/cn.ts";
import { isolatedWords } from "../components/text/isolatedWords.tsx";
import { ProductFileTypeIcon } from "../components/files/ProductFileTypeIcon.tsx";
import { DescriptionItem, DescriptionList } from "../components/layout/DescriptionList.tsx";
import { useTranslate } from "../i18n/useTranslate.ts";
import { useFileOpener } from "../preview/resourceScope.tsx";
import { ChangedLines } from "./ChangedLines.tsx";
import { FoldedText } from "./FoldedText.tsx";
import { Marked } from "./Marked.tsx";
import { STEP_FILE } from "./useReading.ts";

/**
 * Picks a member of the union by its `kind`, so a component can ask for just the entry it draws.
 */
type EntryOf<Kind extends ActionEntry["kind"]> = Extract<ActionEntry, { kind: Kind }>;

const BLOCK = "rounded-md bg-fill px-3 py-2 wrap-anywhere whitespace-pre-wrap";

/**
 * The label goes through `visibleText` here, but the value is passed raw because `FoldedText` does
 * that itself. An empty value leaves its label standing alone.
 */
const Fields = ({ fields }: { readonly fields: readonly Omit<EntryOf<"field">, "kind">[] }) => (
  <DescriptionList className="grid-cols-[fit-content(35%)_minmax(0,1fr)] gap-x-4 gap-y-1.5">
    {fields.map(({ label, value }, index) => (
      <DescriptionItem key={index} label={visibleText(label)}>
        {value !== "" && (
          <span className="wrap-anywhere whitespace-pre-wrap">
            <FoldedText text={value} />
          </span>
        )}
      </DescriptionItem>
    ))}
  </DescriptionList>
);

function File({ path }: EntryOf<"file">) {
  const t = useTranslate();
  // `open` can be missing, and then the row has no preview button.
  const open = useFileOpener();
  // This is for display; the icon and `open` get the raw `path`, since a changed one might not
  // name the same file.
  const name = visibleText(path);
  return (
    <div className="flex min-h-10 items-center gap-2.5 rounded-lg border border-line pr-1 pl-2.5">
      <ProductFileTypeIcon filename={path} />
      <span className="grow py-1 wrap-anywhere">{isolatedWords(name)}</span>
      {open && (
        <IconButton icon={Eye} label={t("toolPermission.preview", { name })} onClick={() => open({ path })} />
      )}
    </div>
  );
}

/**
 * `decodeURIComponent` throws on a malformed escape, as in `/100%`. The text then comes back as it
 * was, so one bad escape doesn't break the drawing.
 */
function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Whom the address belongs to stands out, and what it carries can be read. */
function Address({ url }: EntryOf<"address">) {
  const parsed = URL.parse(url);
  // Parsing puts a host in lower case, so the raw text may not hold it. `href` is shown then,
  // because the host must be found in `text` to be set in bold.
  const text = parsed && !url.includes(parsed.host) ? parsed.href : url;
  const host = parsed?.host ?? "";
  // Starting at the slashes keeps a short host from being found in the scheme: `p` would match the
  // end of `http`. If nothing was parsed, `host` is empty and the two slices still add up to the
  // whole text.
  const start = text.indexOf(host, text.indexOf("//"));
  // For a parsed address the path gets a row, ahead of the values, when decoding changed it:
  // `/a%20b` adds `/a b`, but `/ab` adds nothing.
  const path = parsed ? decoded(parsed.pathname) : "";
  // Repeated names stay separate rows in their order, so `a=1&a=2` gives two rows labelled `a`.
  const values = parsed ? [...parsed.searchParams].map(([label, value]) => ({ label, value })) : [];
  return (
    <>
      <p className={cn(BLOCK, "font-mono text-sm")}>
        {isolatedWords(visibleText(text.slice(0, start)))}
        <b>{host}</b>
        {isolatedWords(visibleText(text.slice(start + host.length)))}
      </p>
      {(values.length > 0 || path !== parsed?.pathname) && (
        <Fields fields={path === parsed?.pathname ? values : [{ label: "/", value: path }, ...values]} />
      )}
    </>
  );
}

const Table = ({ rows }: EntryOf<"table">) => (
  <table className="w-full text-sm">
    <tbody>
      {rows.map((row, index) => (
        <tr key={index} className="border-t border-line align-baseline">
          {row.map((cell, column) => (
            <td key={column} className="py-1 pr-3 wrap-anywhere last:pr-0 last:text-right">
              <Marked text={visibleText(cell)} />
            </td>
          ))}
        </tr>
      ))}
    </tbody>
  </table>
);

/** The file stands above what it holds. */
const Named = ({ name, children }: { readonly name: string | undefined; readonly children: ReactNode }) =>
  name === undefined ? (
    children
  ) : (
    <section data-slot={STEP_FILE}>
      <h3 className="mb-1 text-sm wrap-anywhere text-muted">{isolatedWords(visibleText(name))}</h3>
      {children}
    </section>
  );

/**
 * Fields are excluded by type because they arrive as arrays and go to `Fields`.
 */
function Entry({ entry }: { readonly entry: Exclude<ActionEntry, EntryOf<"field">> }) {
  switch (entry.kind) {
    case "command":
      return (
        <div data-slot="command" className={cn(BLOCK, "font-mono text-sm")}>
          <FoldedText text={entry.text} language="bash" />
        </div>
      );
    case "text":
      return (
        <div className={BLOCK}>
          <FoldedText text={entry.text} />
        </div>
      );
    case "content":
      return (
        <Named name={entry.name}>
          <div className={cn(BLOCK, "font-mono text-sm")}>
            <FoldedText text={entry.text} />
          </div>
        </Named>
      );
    case "changes":
      return (
        <Named name={entry.name}>
          <ChangedLines lines={entry.lines} />
        </Named>
      );
    case "file":
      return <File {...entry} />;
    case "address":
      return <Address {...entry} />;
    case "table":
      return <Table {...entry} />;
  }
}

/** Fields that follow each other share their columns. */
function grouped(entries: readonly ActionEntry[]) {
  // An array is a run of fields and a bare object is another entry, so `Array.isArray` tells them
  // apart.
  const groups: (EntryOf<"field">[] | Exclude<ActionEntry, EntryOf<"field">>)[] = [];
  for (const entry of entries) {
    // Looking at the last group alone keeps the order: field, field, text, field becomes `[[f1,
    // f2], text, [f3]]`. At the start `last` is undefined, and a field opens a new array.
    const last = groups.at(-1);
    if (entry.kind !== "field") groups.push(entry);
    else if (Array.isArray(last)) last.push(entry);
    else groups.push([entry]);
  }
  return groups;
}

/** All that will happen after a yes. */
export const ActionEntries = ({ entries }: { readonly entries: readonly ActionEntry[] }) =>
  grouped(entries).map((group, index) =>
    Array.isArray(group) ? <Fields key={index} fields={group} /> : <Entry key={index} entry={group} />,
  );
