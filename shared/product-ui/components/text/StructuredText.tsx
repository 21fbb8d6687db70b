import { structuredTextGroups } from "./structuredTextGroups.ts";

const STARTS_AT_ONE = /^\s*1[.)、．）]/m;

function Block({ text }: { readonly text: string }) {
  const [group] = structuredTextGroups(text);
  // Other lines stay as they were written: they may be an address, or part of a log.
  if (!group || group.items.length < 2) return <p className="whitespace-pre-wrap">{text}</p>;
  const { title, items } = group;
  const List = STARTS_AT_ONE.test(text) ? "ol" : "ul";
  return (
    <div>
      {title && <p className="font-medium">{title}</p>}
      <List className={List === "ol" ? "list-decimal pl-5" : "list-disc pl-5"}>
        {items.map((item, index) => (
          <li key={index}>{item}</li>
        ))}
      </List>
    </div>
  );
}

/** Plain text that people have written in a form, with its lists shown as such. */
export function StructuredText({ text }: { readonly text: string }) {
  return (
    <div className="grid gap-3 wrap-anywhere">
      {text
        .trim()
        .split(/(?:\r?\n){2,}/)
        .map((block, index) => (
          <Block key={index} text={block} />
        ))}
    </div>
  );
}
