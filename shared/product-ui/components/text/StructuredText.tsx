import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { LiteralText } from "./LiteralText.tsx";
import { structuredTextGroups } from "./structuredTextGroups.ts";

function Block({ text }: { readonly text: string }) {
  const [group] = structuredTextGroups(text);
  const title = group && group.items.length > 1 ? group.title : undefined;
  return (
    <div>
      {title && <p className="font-medium">{title}</p>}
      <LiteralText text={title ? text.replace(/^\s*\S.*\n/, "") : text} />
    </div>
  );
}

/** Plain text that people have written in a form, with the titles of its lists shown as such. */
export function StructuredText({ text }: { readonly text: string }) {
  return (
    <div className="grid gap-3 wrap-anywhere">
      {trimText(text)
        .split(/(?:\r?\n){2,}/)
        .map((block, index) => (
          <Block key={index} text={block} />
        ))}
    </div>
  );
}
